/*
 * Asks the servers that go and those that stay at the same time which commits they have, then
 * keeps the refs whose commit only the first group reported.
 */
import type { PlacedRef } from "@/events/repository/state-event";
import { unique } from "@/lib/sets";
import type { OpenServers } from "./read-refs-to-keep";

const PROBE_MS = 15_000;

async function findCommits(
  ids: readonly string[],
  cloneUrls: readonly string[],
  openServers: OpenServers,
): Promise<Pick<ReadonlySet<string>, "has"> | undefined> {
  const signal = AbortSignal.timeout(PROBE_MS);
  const pool = cloneUrls.length > 0 ? await openServers(cloneUrls, signal) : undefined;
  // The pool is disposed of even when the probe fails; without clone URLs there is none, and the
  // result is undefined.
  return pool?.probeCommitsOnNetwork(ids, signal).finally(() => pool.dispose());
}

/** The branches and tags that only those git servers have which are to go, and none of those that stay. */
export async function findLeftBehind(
  refs: readonly PlacedRef[],
  going: readonly string[],
  staying: readonly string[],
  openServers: OpenServers,
): Promise<PlacedRef[]> {
  if (going.length === 0 || refs.length === 0) return [];
  const ids = unique(refs.map(({ commitId }) => commitId.toLowerCase()));
  const [gone, kept] = await Promise.all([going, staying].map((urls) => findCommits(ids, urls, openServers)));
  return refs.filter(({ commitId }) => {
    const id = commitId.toLowerCase();
    // With no staying servers, kept is undefined and excludes nothing: whatever the going ones
    // have is returned.
    return gone?.has(id) && !kept?.has(id);
  });
}
