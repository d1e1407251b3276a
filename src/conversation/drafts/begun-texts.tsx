import { Check, Copy } from "lucide-react";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { unique } from "@/lib/sets";
import { Button } from "@/ui/controls/button";
import { Textarea } from "@/ui/controls/textarea";
import { useCopyValue } from "@/ui/copy-field";
import { draftKey, draftScopesAbout, readDraftEntry } from "./draft-store";
import { useTextsTakenAlong } from "./use-draft";

/**
 * For the place of an item or a repository that is gone: what its reader had begun to write there, to take it elsewhere. It
 * is named by its id or its coordinate.
 */
export function BegunTexts({ subject }: { subject: string }) {
  useTextsTakenAlong(subject);
  const pubkey = useActivePubkey();
  const texts = draftScopesAbout(pubkey, subject).map((scope) => {
    const { draft } = readDraftEntry(draftKey(pubkey, scope));
    return [draft.subject, draft.body].filter((text) => text.trim() !== "").join("\n\n");
  });
  if (texts.length === 0) return null;
  return (
    <section aria-label="What you had begun to write" className="space-y-2">
      <h2 className="font-semibold">What you had begun to write</h2>
      {unique(texts).map((text) => (
        <BegunText key={text} text={text} />
      ))}
    </section>
  );
}

function BegunText({ text }: { text: string }) {
  const { copied, copy } = useCopyValue(text);
  return (
    <div className="flex items-start gap-2">
      <Textarea readOnly aria-label="Unsent text" value={text} className="field-sizing-content max-h-96" />
      <Button variant="outline" size="icon" title="Copy text" aria-label="Copy text" onClick={copy}>
        {copied ? <Check className="text-open" aria-hidden /> : <Copy aria-hidden />}
      </Button>
    </div>
  );
}
