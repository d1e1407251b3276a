import { useMemo } from "react";
import { from } from "rxjs";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import { PUBLIC_SCOPE } from "@/git/cache/scoped-memo";
import { commitShelf } from "@/git/cache/shelves";
import { commitTimestamp } from "@/git/objects/commit-text";
import { sortedUnique } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { useStreamOf } from "../use-stream-of";
import { type Authority, everyMaintainer } from "./maintainer-requests";

/** When there was something to run: 0 where that isn't known. */
type BeginningOf = (run: CiRunGroup) => number;

/**
 * Former maintainers could date both a request and its runs back to their time, for commits that were made long after it.
 * Where there are any, what the device knows of the commits tells.
 */
export function useBeginnings(
  repo: Authority | undefined,
  runs: readonly CiRunGroup[] | undefined,
): BeginningOf {
  const hasFormer = repo !== undefined && everyMaintainer(repo).length > repo.confirmedMaintainers.length;
  const commitIds = useMemo(
    () => (hasFormer ? sortedUnique((runs ?? []).flatMap(({ commitId }) => commitId ?? [])) : []),
    [hasFormer, runs],
  );
  const times = useStreamOf(commitIds.join(), () => from(readCommitTimes(commitIds)));
  return useMemo(
    () =>
      ({ commitId = "", prRootId = "" }) =>
        Math.max(times?.get(commitId) ?? 0, eventStore.getEvent(prRootId)?.created_at ?? 0),
    [times],
  );
}

async function readCommitTimes(ids: readonly string[]): Promise<ReadonlyMap<string, number>> {
  const commits = commitShelf(PUBLIC_SCOPE);
  const read = async (id: string) => [id, commitTimestamp(await commits.get(id)) ?? 0] as const;
  return new Map(await Promise.all(ids.map(read)));
}
