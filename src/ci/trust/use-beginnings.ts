import { useMemo } from "react";
import { from, timer } from "rxjs";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import { PUBLIC_SCOPE } from "@/git/cache/scoped-memo";
import { commitShelf } from "@/git/cache/shelves";
import { commitTimestamp } from "@/git/objects/commit-text";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { hasGitServers } from "@/git/pool/use-repository-git-pool";
import { sortedUnique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { useOptionalRepoContext } from "@/repo/repo-context";
import { useStreamOf } from "../use-stream-of";
import type { Authority } from "./maintainer-requests";
import { type RequestSources, restsOnItsDate } from "./run-request";
import type { Beginning, Beginnings } from "./runs-trust";

/** Then people are told that it isn't known. */
const LONGEST_READ_MS = 15_000;

/** Whoever dates a run back can't have made it before its commit: what git servers have of it tells. */
export function useBeginnings(
  repo: Authority | undefined,
  runs: readonly CiRunGroup[] | undefined,
  sources: RequestSources,
): Beginnings {
  const git = useOptionalRepoContext()?.git;
  const dated = useMemo(
    () => (repo ? (runs ?? []).filter((run) => restsOnItsDate(run, repo, sources)) : []),
    [repo, runs, sources],
  );
  const commitIds = useMemo(() => sortedUnique(dated.flatMap(({ commitId }) => commitId ?? [])), [dated]);
  const isConnecting = git !== undefined && !git.pool && hasGitServers(git);
  const key = dated.length > 0 && !isConnecting ? commitIds.join() : undefined;
  const read = useStreamOf(key, () => from(readCommits(commitIds, git?.pool)));
  // A service may name another commit every second: nobody waits for longer than one reading takes.
  const timeUp = useStreamOf(dated.length > 0 ? repo?.selectedCoordinate : undefined, () =>
    timer(LONGEST_READ_MS),
  );
  const isRead = read !== undefined || timeUp !== undefined;
  const found = dated.map((run) => [run.key, beginningOf(run, isRead)] as const);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text stands for what was found
  return useMemo(() => new Map(found), [JSON.stringify(found)]);
}

/** Puts in memory what the device and the git servers have of them. */
async function readCommits(ids: readonly string[], pool: GitServerPool | undefined): Promise<"read"> {
  const commits = commitShelf(PUBLIC_SCOPE);
  await (pool ? pool.getCommits(ids).catch(() => {}) : Promise.all(ids.map(commits.get)));
  return "read";
}

function beginningOf({ commitId = "", prRootId = "" }: CiRunGroup, isRead: boolean): Beginning {
  const committed = commitTimestamp(commitShelf(PUBLIC_SCOPE).peek(commitId));
  if (committed === undefined && !isRead) return "reading";
  const proposed = eventStore.getEvent(prRootId)?.created_at;
  return committed === undefined ? (proposed ?? "unread") : Math.max(committed, proposed ?? 0);
}
