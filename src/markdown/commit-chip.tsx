/*
 * Turns the hash of a commit into a chip that links to the commit's page and tells about it in a
 * hover card. The surrounding Markdown context supplies the repository, its pool and perhaps a
 * ready path. The same pool then goes down through the hover card to the summary, which reads the
 * commit and shows a skeleton, a failure with retry controls, or the details. Where no link can be
 * made, the hash stays as plain text.
 */
import { Copy, GitCommitHorizontal } from "lucide-react";
import { type ReactNode, useContext } from "react";
import { Link } from "react-router";
import { commitTitle } from "@/git/objects/commit-text";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useCommit, useSingleCommit } from "@/git/pool/use-commit";
import { formatUnixTime } from "@/lib/date-text";
import { formatRelativeTime } from "@/lib/time-text";
import { commitUrl } from "@/links/code-path";
import { HoverCard, HoverCardContent, HoverCardTrigger } from "@/ui/controls/hover-card";
import { Skeleton } from "@/ui/controls/skeleton";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { nameText } from "@/ui/name";
import { CopyButton } from "@/ui/source-text/copy-selection-buttons";
import { InsideLinkContext } from "./blossom-media";
import { useRepoMarkdownContext } from "./repository-markdown-context";

/**
 * For display only: the chip, the heading of the card and the parent are cut to this length, while
 * links and the copy button use the uncut value.
 */
const SHORT_HASH_LENGTH = 7;

/** A commit that is mentioned in a text: a link to its page once the repository is known to have it. */
export function CommitChip({ hash, displayHash }: { hash: string; displayHash?: string }) {
  const repository = useRepoMarkdownContext();
  const insideLink = useContext(InsideLinkContext);
  // A path from the context is enough for a link by itself; otherwise the commit must have been
  // found first.
  const ownPath = repository?.commitPath?.(hash);
  const commit = useSingleCommit(repository?.pool, hash, ownPath !== undefined);
  // A link within a link is invalid HTML, so a chip inside one stays text. The title gives the
  // full hash only if a display hash stands in its place.
  if (!repository?.pool || !(ownPath || commit) || insideLink) {
    return (
      <span className="font-mono text-[0.9em]" title={displayHash === undefined ? undefined : hash}>
        {displayHash ?? hash}
      </span>
    );
  }
  return (
    <CommitHoverCard hash={hash} pool={repository.pool} asChild>
      <Link
        to={ownPath ?? commitUrl(repository.basePath, hash)}
        className="inline-flex items-center gap-1 align-bottom font-mono text-[0.9em] text-accent hover:underline"
      >
        <GitCommitHorizontal className="size-3.5 shrink-0" aria-hidden />
        {displayHash ?? hash.slice(0, SHORT_HASH_LENGTH)}
      </Link>
    </CommitHoverCard>
  );
}

/** Tells about a commit while the pointer rests on what it holds. */
function CommitHoverCard({
  hash,
  pool,
  asChild,
  children,
}: {
  hash: string;
  pool: GitServerPool;
  asChild?: boolean;
  children: ReactNode;
}) {
  // React events bubble along the component tree, so a click in the card would reach the handlers
  // around the chip if it were not stopped here.
  return (
    <HoverCard openDelay={400} closeDelay={150}>
      <HoverCardTrigger asChild={asChild}>{children}</HoverCardTrigger>
      <HoverCardContent
        side="top"
        align="start"
        sideOffset={8}
        className="w-80 text-sm"
        onClick={(event) => event.stopPropagation()}
      >
        <CommitSummary hash={hash} pool={pool} />
      </HoverCardContent>
    </HoverCard>
  );
}

function CommitSummary({ hash, pool }: { hash: string; pool: GitServerPool }) {
  const { state, recovery } = useCommit(pool, hash);
  if (state.status === "reading") {
    return (
      <div className="space-y-2">
        <Skeleton className="h-7 w-24" />
        <Skeleton className="h-5" />
        <Skeleton className="h-5 w-2/3" />
      </div>
    );
  }
  if (state.status === "failed") {
    return (
      <div className="space-y-2">
        <p>Could not load this commit.</p>
        <RetryControls recovery={recovery} />
      </div>
    );
  }
  // The hash is taken from the commit that was read, not from the prop, since a text may mention
  // it in short form, such as "abc1234". That way the copy button yields the commit's own hash. A
  // first commit has no parents and shows no parent; a merge shows just its first.
  const { hash: id, author, parents, message } = state.value;
  return (
    <>
      <div className="flex items-center gap-1.5 font-mono text-muted">
        <GitCommitHorizontal className="size-4" aria-hidden />
        {id.slice(0, SHORT_HASH_LENGTH)}
        <CopyButton
          icon={Copy}
          label="Copy full hash"
          tooltip="Copy full hash"
          getText={() => id}
          copiedMs={2000}
        />
      </div>
      <p dir="auto" className="mt-1 line-clamp-3 font-medium">
        {nameText(commitTitle(message))}
      </p>
      <p className="mt-2 text-muted">
        {author.name}
        {author.email && ` <${author.email}>`}
      </p>
      <p className="flex gap-3 text-muted">
        <time title={formatUnixTime(author.timestamp, "PPpp") ?? undefined}>
          {formatRelativeTime(author.timestamp, { addSuffix: true })}
        </time>
        {parents[0] && (
          <span>
            Parent <code>{parents[0].slice(0, SHORT_HASH_LENGTH)}</code>
          </span>
        )}
      </p>
    </>
  );
}
