import { useMemo } from "react";
import { from, timer } from "rxjs";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import { PR_UPDATE_KIND } from "@/events/event-kinds";
import { PUBLIC_SCOPE } from "@/git/cache/scoped-memo";
import { commitShelf } from "@/git/cache/shelves";
import { commitTimestamp } from "@/git/objects/commit-text";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { hasGitServers, type RepositoryGitPool } from "@/git/pool/use-repository-git-pool";
import { sortedUnique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { useStreamOf } from "../use-stream-of";
import type { Authority } from "./maintainer-requests";
import { type RequestSources, restsOnItsDate } from "./run-request";
import type { Beginning, Beginnings } from "./runs-trust";

/** Then people are told that it isn't known. */
const LONGEST_READ_MS = 15_000;

/** Whoever dates a run back can't have made it before its commit, nor before somebody proposed that. */
export function useBeginnings(
  repo: Authority | undefined,
  runs: readonly CiRunGroup[] | undefined,
  sources: RequestSources,
  /** Asked for the commits of the runs. Without it, those that the device doesn't have may be as old as the runs say. */
  git: RepositoryGitPool | undefined,
): Beginnings {
  const dated = useMemo(
    () => (repo ? (runs ?? []).filter((run) => restsOnItsDate(run, repo, sources)) : []),
    [repo, runs, sources],
  );
  const unknown = useMemo(
    () => sortedUnique(dated.flatMap((run) => (beginningOf(run) === undefined ? (run.commitId ?? []) : []))),
    [dated],
  );
  const isConnecting = git !== undefined && !git.pool && hasGitServers(git);
  const key = unknown.length > 0 && !isConnecting ? unknown.join() : undefined;
  const read = useStreamOf(key, () => from(readCommits(unknown, git?.pool)));
  // The same service may name another commit every second: nobody waits for longer than one reading takes.
  const place = git && unknown.length > 0 ? repo?.selectedCoordinate : undefined;
  const timeUp = useStreamOf(place, () => timer(LONGEST_READ_MS));
  const isRead = unknown.length === 0 || read !== undefined || timeUp !== undefined;
  const otherwise = !git ? 0 : isRead ? "unread" : "reading";
  // biome-ignore lint/correctness/useExhaustiveDependencies: more is known once the commits are read
  const found = useMemo(
    () => dated.map((run) => [run.key, beginningOf(run) ?? otherwise] as const),
    [dated, otherwise, read],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text stands for what was found
  return useMemo(() => new Map(found), [JSON.stringify(found)]);
}

/** Puts in memory what the device and the git servers have of them. */
async function readCommits(ids: readonly string[], pool: GitServerPool | undefined): Promise<"read"> {
  const commits = commitShelf(PUBLIC_SCOPE);
  await (pool ? pool.getCommits(ids).catch(() => {}) : Promise.all(ids.map(commits.get)));
  return "read";
}

function beginningOf({ commitId = "", prRootId }: CiRunGroup): Beginning | undefined {
  const committed = commitTimestamp(commitShelf(PUBLIC_SCOPE).peek(commitId));
  const proposed = prRootId ? timeOfProposal(prRootId, commitId) : undefined;
  return committed === undefined ? proposed : Math.max(committed, proposed ?? 0);
}

/** When the author of a pull request sent that commit, by their own clock. */
function timeOfProposal(rootId: string, commitId: string): number | undefined {
  const root = eventStore.getEvent(rootId);
  if (!root) return undefined;
  const times = eventStore
    .getByFilters({ kinds: [PR_UPDATE_KIND], authors: [root.pubkey], "#E": [rootId], "#c": [commitId] })
    .map(({ created_at }) => created_at);
  return times.length > 0 ? Math.min(...times) : root.created_at;
}
