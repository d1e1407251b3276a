/*
 * Draws one row of a tag list and, for an annotated tag, reads and shows its message on demand.
 * The row keeps only whether it is open; opening it mounts a panel that asks the pool for the
 * message and shows a skeleton, a failure with retry controls, or the text. The text is split into
 * message and signature, and the signature stays folded under a label saying that it is not
 * verified.
 */
import { ChevronDown, MessageSquareText } from "lucide-react";
import { memo, useState } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useGitRead } from "@/git/pool/use-git-read";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "@/ui/controls/collapsible";
import { Skeleton } from "@/ui/controls/skeleton";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { FULL_REF_ROW_CLASSES, FullRefRow } from "./ref-row";
import type { RefWithStatus } from "./ref-verification";
import { splitTagSignature } from "./tag-signature";

/**
 * Stands in when a failed read gives no reason of its own.
 */
const NOT_LOADED = "The tag message could not be loaded from the repository's Git servers.";

/**
 * Mounted only while the row is open and keyed by `tagOid`, so a tag that comes to point to
 * another tag object gets a fresh panel instead of the old one's state.
 */
function TagMessagePanel({ pool, tagOid }: { pool: GitServerPool; tagOid: string }) {
  const { state: message, recovery } = useGitRead(pool, tagOid, {
    read: (pool, signal) => pool.getTagMessage(tagOid, signal),
  });

  // This element stays in place through all three states, so a screen reader can announce the text
  // that replaces the skeleton.
  return (
    <div aria-live="polite" className="border-t bg-page px-4 py-3 text-sm">
      {message.status === "reading" && <Skeleton className="h-5 w-72 max-w-full" />}
      {message.status === "failed" && (
        <div className="flex flex-col gap-2">
          <p className="text-muted">{message.reason ?? NOT_LOADED}</p>
          <RetryControls recovery={recovery} />
        </div>
      )}
      {message.status === "read" && <TagText text={message.value} />}
    </div>
  );
}

function TagText({ text }: { text: string }) {
  // Without a complete block at the end, the whole text is the message and `signature` is
  // undefined. A tag that holds nothing but a signature gives an empty message, so both the "no
  // message" line and the folded signature are drawn.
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
}: {
  /**
   * `memo` compares props by identity, so a row is spared only while this stays the same object.
   * `useKeptRefs` hands back the earlier object for a ref whose facts are unchanged.
   */
  tag: RefWithStatus;
  href: string;
  pool: GitServerPool | undefined;
}) {
  const { name, rawTagOid: tagOid } = tag;
  const [open, setOpen] = useState(false);
  // Without a tag object there is no message, and without a pool nothing can read it. The check
  // also narrows both types for the panel below.
  const hasMessage = tagOid !== undefined && pool !== undefined;
  return (
    <Collapsible open={open} onOpenChange={setOpen} asChild>
      <li className={FULL_REF_ROW_CLASSES}>
        <div className="relative flex items-center gap-2 pr-3 hover:bg-raised">
          <FullRefRow item={tag} pool={pool} href={href} />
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
        {/* Closed ones measure themselves, too: in a long list that takes longer than all else. */}
        {hasMessage && open && (
          <CollapsibleContent>
            <TagMessagePanel key={tagOid} pool={pool} tagOid={tagOid} />
          </CollapsibleContent>
        )}
      </li>
    </Collapsible>
  );
});
