import { ChevronDown, MessageSquareText } from "lucide-react";
import { memo, useEffect, useState } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useReadRecovery } from "@/git/pool/use-read-recovery";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "@/ui/controls/collapsible";
import { Skeleton } from "@/ui/controls/skeleton";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { FullRefRow } from "./ref-row";
import type { RefWithStatus } from "./ref-verification";
import { splitTagSignature } from "./tag-signature";
import type { VerifiedRefs } from "./use-ref-verification";

type TagMessage =
  { status: "loading" } | { status: "failed"; reason: string } | { status: "ready"; text: string };

const LOADING: TagMessage = { status: "loading" };

async function readTagMessage(pool: GitServerPool, tagOid: string, signal: AbortSignal): Promise<TagMessage> {
  try {
    const text = await pool.getTagMessage(tagOid, signal);
    return text === undefined
      ? { status: "failed", reason: "The tag message could not be loaded from the repository's Git servers." }
      : { status: "ready", text };
  } catch (error) {
    const reason = error instanceof Error ? error.message : "";
    return { status: "failed", reason: reason || "Could not load the tag message." };
  }
}

function TagMessagePanel({ pool, tagOid }: { pool: GitServerPool; tagOid: string }) {
  const [message, setMessage] = useState<TagMessage>(LOADING);
  const [attempts, setAttempts] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt reads again
  useEffect(() => {
    setMessage(LOADING);
    const run = new AbortController();
    readTagMessage(pool, tagOid, run.signal).then((read) => {
      if (!run.signal.aborted) setMessage(read);
    });
    return () => run.abort();
  }, [pool, tagOid, attempts]);
  const recovery = useReadRecovery(pool, {
    subject: tagOid,
    failed: message.status === "failed",
    busy: message.status === "loading",
    refreshRefs: false,
    reload: () => setAttempts((count) => count + 1),
  });

  return (
    <div aria-live="polite" className="border-t bg-page px-4 py-3 text-sm">
      {message.status === "loading" && <Skeleton className="h-5 w-72 max-w-full" />}
      {message.status === "failed" && (
        <div className="flex flex-col gap-2">
          <p className="text-muted">{message.reason}</p>
          <RetryControls recovery={recovery} />
        </div>
      )}
      {message.status === "ready" && <TagText text={message.text} />}
    </div>
  );
}

function TagText({ text }: { text: string }) {
  const { message, signature } = splitTagSignature(text);
  return (
    <>
      {message.trim() === "" ? (
        <p className="text-muted">This annotated tag has no message.</p>
      ) : (
        <pre className="font-mono whitespace-pre-wrap">{message}</pre>
      )}
      {signature && (
        <details className="group mt-3">
          <summary className="w-fit rounded-sm text-muted hover:text-ink max-md:py-3">
            Signature (not verified)
          </summary>
          <pre className="mt-2 overflow-x-auto font-mono text-xs text-muted">{signature}</pre>
        </details>
      )}
    </>
  );
}

/** One tag; an annotated one opens in place to show its message. */
export const TagRow = memo(function TagRow({
  tag,
  href,
  pool,
  servers,
}: {
  tag: RefWithStatus;
  href: string;
  pool: GitServerPool | undefined;
  servers: VerifiedRefs["servers"];
}) {
  const { name, rawTagOid: tagOid } = tag;
  const [open, setOpen] = useState(false);
  const hasMessage = tagOid !== undefined && pool !== undefined;
  return (
    <Collapsible open={open} onOpenChange={setOpen} asChild>
      <li>
        <div className="relative flex items-center gap-2 pr-3 hover:bg-raised">
          <FullRefRow item={tag} pool={pool} servers={servers} href={href} />
          {hasMessage && (
            <CollapsibleTrigger asChild>
              <Button
                variant="ghost"
                size="sm"
                title={open ? "Hide tag message" : "Show tag message"}
                aria-label={`${open ? "Hide" : "Show"} message for ${name}`}
                className="relative z-1"
              >
                <MessageSquareText aria-hidden />
                <span className="max-sm:hidden">Message</span>
                <ChevronDown
                  aria-hidden
                  className={mergeClassNames("transition-transform", open && "rotate-180")}
                />
              </Button>
            </CollapsibleTrigger>
          )}
        </div>
        {hasMessage && (
          <CollapsibleContent>
            <TagMessagePanel key={tagOid} pool={pool} tagOid={tagOid} />
          </CollapsibleContent>
        )}
      </li>
    </Collapsible>
  );
});
