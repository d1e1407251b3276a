import type { NostrEvent } from "nostr-tools/pure";
import { getRepoCloneUrls } from "@/events/repository/announcement";
import { isBranchOrTag } from "@/events/repository/standing-branches";
import { getStateRefs, type PlacedRef } from "@/events/repository/state-event";
import { isGraspCloneUrl } from "@/lib/grasp-clone-url";
import { unique } from "@/lib/sets";
import type { GitServerPool } from "../pool/git-server-pool";
import { objectIdOf } from "../wire/ref-advertisement";
import { readRefsNow } from "./push-ref-update";
import type { OpenServers } from "./read-refs-to-keep";

const ANSWERING_MS = 15_000;

/** Asks servers one thing; undefined where there are none. */
export async function withServers<Answer>(
  openServers: OpenServers,
  cloneUrls: readonly string[],
  ask: (pool: GitServerPool, signal: AbortSignal) => Promise<Answer>,
): Promise<Answer | undefined> {
  if (cloneUrls.length === 0) return undefined;
  const signal = AbortSignal.timeout(ANSWERING_MS);
  const pool = await openServers(cloneUrls, signal);
  return pool && ask(pool, signal).finally(() => pool.dispose());
}

/** What somebody has on git servers of their own. While one of these doesn't tell, it may have whatever they signed. */
export async function readOwnRefs(
  announcement: NostrEvent,
  state: NostrEvent | undefined,
  openServers: OpenServers,
): Promise<readonly PlacedRef[]> {
  const cloneUrls = getRepoCloneUrls(announcement).filter(isGraspCloneUrl);
  const served = await withServers(openServers, cloneUrls, (pool) => readRefsNow(pool, cloneUrls));
  const told = (served ?? []).flatMap((refs) =>
    Array.from(refs ?? [], ([name, place]) => ({ name, ...place })).filter(isBranchOrTag),
  );
  const hasAllTold = served?.every((refs) => refs !== undefined);
  const refs = [...(state && !hasAllTold ? getStateRefs(state) : []), ...told];
  return [...new Map(refs.map((ref) => [`${ref.name} ${objectIdOf(ref)}`, ref])).values()];
}

/** The branches and tags that only those git servers have which are to go, and none of those that stay. */
export async function findLeftBehind(
  refs: readonly PlacedRef[],
  going: readonly string[],
  staying: readonly string[],
  openServers: OpenServers,
): Promise<PlacedRef[]> {
  if (going.length === 0 || refs.length === 0) return [];
  const idOf = (ref: PlacedRef) => objectIdOf(ref).toLowerCase();
  const ids = unique(refs.map(idOf));
  const [gone, kept] = await Promise.all(
    [going, staying].map((cloneUrls) =>
      withServers(openServers, cloneUrls, (pool, signal) => pool.probeOnNetwork(ids, signal)),
    ),
  );
  return refs.filter((ref) => gone?.has(idOf(ref)) && !kept?.has(idOf(ref)));
}
