/*
 * Draws the card that introduces a single commit: the message's title and body, then its people,
 * then a strip at the bottom that the caller fills through `children`. Title and body are cut from
 * the same message and go through `FoldedText`, which hands back the text to draw. `CommitHash`
 * and `ParentLink` are separate pieces that `CommitHeader` does not place itself, so whoever
 * builds the strip decides which of them appear.
 */
import { Check, Copy, GitCommitHorizontal } from "lucide-react";
import type { ReactNode } from "react";
import { Link } from "react-router";
import { shortCommitId } from "@/git/objects/commit-ids";
import type { GitCommit, GitIdentity } from "@/git/objects/commit-objects";
import { commitBody, commitTitle } from "@/git/objects/commit-text";
import { formatUnixTime } from "@/lib/date-text";
import { CommitMessageBody } from "@/markdown/commit-message-body";
import { Button } from "@/ui/controls/button";
import { useCopyValue } from "@/ui/copy-field";
import { FoldedText } from "@/ui/folded-text";
import { nameText } from "@/ui/name";
import { inWrittenOrder } from "@/ui/source-text/written-order";
import { useRelativeTime } from "@/ui/ticking-time";

/** Who made a commit and why. */
export function CommitHeader({
  commit: { message, author, committer },
  children,
}: {
  commit: GitCommit;
  /** Its id, and where it comes from. */
  children: ReactNode;
}) {
  // An empty body leaves out the second `FoldedText` altogether, so a commit with only a title
  // gets no blank space below it.
  const body = commitBody(message);
  // The committer is shown only when the name differs from the author's. Email and time play no
  // part in that choice: the same name with two addresses gives one "Author" entry, with the
  // author's address and time.
  return (
    <header className="rounded-lg border bg-surface">
      <div className="flex gap-3 px-4 py-3">
        <GitCommitHorizontal className="mt-1 size-4 shrink-0 text-muted" aria-hidden />
        <div className="flex min-w-0 flex-col gap-2">
          <FoldedText text={commitTitle(message)} rows={3}>
            {(shown) => (
              <h1 dir="auto" className="text-lg font-semibold wrap-anywhere">
                {inWrittenOrder(shown)}
              </h1>
            )}
          </FoldedText>
          {body && (
            <FoldedText text={body} rows={200}>
              {(shown) => <CommitMessageBody body={shown} className="text-muted" />}
            </FoldedText>
          )}
        </div>
      </div>
      <div className="flex flex-wrap gap-x-8 gap-y-2 border-t px-4 py-3 text-sm">
        <Person label="Author" person={author} />
        {committer.name !== author.name && <Person label="Committed by" person={committer} />}
      </div>
      <div className="flex flex-wrap items-center gap-x-6 gap-y-1 border-t px-4 py-1.5 text-sm text-muted">
        {children}
      </div>
    </header>
  );
}

function Person({ label, person: { name, email, timestamp } }: { label: string; person: GitIdentity }) {
  // An empty result drops the whole time element, including the title with the full date.
  const time = useRelativeTime(timestamp);
  return (
    <div className="min-w-0">
      <p className="text-xs text-muted">{label}</p>
      <p className="flex flex-wrap items-baseline gap-x-2">
        <span className="line-clamp-2 font-medium wrap-anywhere">{nameText(name)}</span>
        <span className="line-clamp-2 text-muted wrap-anywhere">{nameText(email)}</span>
        {time && (
          <span className="text-muted" title={formatUnixTime(timestamp, "PPpp") ?? undefined}>
            {time}
          </span>
        )}
      </p>
    </div>
  );
}

/**
 * The hash is shortened by style alone, so the copy button still gets all of it. `min-w-0` lets
 * the flex item shrink below its text, without which `truncate` would have no effect.
 */
export function CommitHash({ hash }: { hash: string }) {
  const { copied, copy } = useCopyValue(hash);
  return (
    <span className="flex min-w-0 items-center gap-1">
      <span className="truncate font-mono">{hash}</span>
      <Button
        variant="ghost"
        size="icon"
        aria-label="Copy commit hash"
        title="Copy commit hash"
        onClick={copy}
        className="size-7 text-muted"
      >
        {copied ? <Check className="text-open" aria-hidden /> : <Copy aria-hidden />}
      </Button>
    </span>
  );
}

/**
 * `id` gives only the text and `to` only the target. Nothing here ties them together, so the
 * caller must pass a pair that belongs to the same commit.
 */
export function ParentLink({ id, to }: { id: string; to: string }) {
  return (
    <Link to={to} className="touch-target font-mono text-accent hover:underline">
      {shortCommitId(id)}
    </Link>
  );
}
