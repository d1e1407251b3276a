import { Copy, GitCommitHorizontal } from "lucide-react";
import { type ReactNode, useContext, useEffect, useMemo, useState } from "react";
import { Link } from "react-router";
import type { GitCommit } from "@/git/objects/commit-objects";
import { commitSubject } from "@/git/objects/commit-text";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { formatRelativeTime, formatUnixTime } from "@/lib/time-text";
import { HoverCard, HoverCardContent, HoverCardTrigger } from "@/ui/controls/hover-card";
import { Skeleton } from "@/ui/controls/skeleton";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useAutoRetry } from "@/ui/feedback/use-auto-retry";
import { CopyButton } from "@/ui/source-text/copy-selection-buttons";
import { InsideLinkContext } from "./blossom-media";
import { useRepoMarkdownContext } from "./repository-markdown-context";

const SHORT_HASH_LENGTH = 7;

/** A commit that is mentioned in a text: a link to its page once the repository is known to have it. */
export function CommitChip({ hash, displayHash }: { hash: string; displayHash?: string }) {
  const repository = useRepoMarkdownContext();
  const insideLink = useContext(InsideLinkContext);
  const { commit } = useCommit(repository?.pool, hash);
  if (!repository?.pool || !commit || insideLink) {
    return (
      <span className="font-mono text-[0.9em]" title={displayHash === undefined ? undefined : hash}>
        {displayHash ?? hash}
      </span>
    );
  }
  return (
    <CommitHoverCard hash={hash} pool={repository.pool} asChild>
      <Link
        to={`${repository.basePath}/commit/${hash}`}
        className="inline-flex items-center gap-1 align-bottom font-mono text-[0.9em] text-accent hover:underline"
      >
        <GitCommitHorizontal className="size-3.5 shrink-0" aria-hidden />
        {displayHash ?? hash.slice(0, SHORT_HASH_LENGTH)}
      </Link>
    </CommitHoverCard>
  );
}

interface CommitLookUp {
  commit: GitCommit | undefined;
  loading: boolean;
  retry: () => void;
}

/** Commits that are in memory are there at once. Only whole ids are looked for. */
function useCommit(pool: GitServerPool | undefined, hash: string): CommitLookUp {
  const [attempt, setAttempt] = useState(0);
  const request = useMemo(() => ({ pool, hash, attempt }), [pool, hash, attempt]);
  const [answer, setAnswer] = useState<{ request: typeof request; commit: GitCommit | undefined }>();
  const inMemory = pool?.cache.peekCommit(hash);
  const isAnswered = answer?.request === request;
  const isMissing = pool !== undefined && !inMemory && !isAnswered;

  useEffect(() => {
    if (!isMissing) return;
    const leaving = new AbortController();
    const end = (commit?: GitCommit) => {
      if (!leaving.signal.aborted) setAnswer({ request, commit });
    };
    request.pool?.getSingleCommit(request.hash, leaving.signal).then(end, () => end());
    return () => leaving.abort();
  }, [request, isMissing]);

  return {
    commit: inMemory ?? (isAnswered ? answer.commit : undefined),
    loading: isMissing,
    retry: () => setAttempt((count) => count + 1),
  };
}

/** Tells about a commit while the pointer rests on what it holds. */
export function CommitHoverCard({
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
  const { commit, loading, retry } = useCommit(pool, hash);
  const recovery = useAutoRetry({
    resourceKey: useMemo(() => ({ pool, hash }), [pool, hash]),
    failed: !loading && !commit,
    busy: loading,
    onRetry: async (signal) => {
      await pool.retryReads({ refreshRefs: false });
      if (!signal.aborted) retry();
    },
  });

  if (loading) {
    return (
      <div className="space-y-2">
        <Skeleton className="h-7 w-24" />
        <Skeleton className="h-5" />
        <Skeleton className="h-5 w-2/3" />
      </div>
    );
  }
  if (!commit) {
    return (
      <div className="space-y-2">
        <p>Could not load this commit.</p>
        <RetryControls recovery={recovery} />
      </div>
    );
  }
  const { author, parents, message } = commit;
  return (
    <>
      <div className="flex items-center gap-1.5 font-mono text-muted">
        <GitCommitHorizontal className="size-4" aria-hidden />
        {commit.hash.slice(0, SHORT_HASH_LENGTH)}
        <CopyButton
          icon={Copy}
          label="Copy full hash"
          tooltip="Copy full hash"
          getText={() => commit.hash}
          copiedMs={2000}
        />
      </div>
      <p className="mt-1 line-clamp-3 font-medium">{commitSubject(message)}</p>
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
