import type { NostrEvent } from "nostr-tools/pure";
import type { RepositoryView } from "@/events/authority/repository-view";
import { getRepoCloneUrls } from "@/events/repository/announcement";
import { getStateRefs, type PlacedRef } from "@/events/repository/state-event";
import { isGraspCloneUrl } from "@/lib/grasp-clone-url";
import { isBranchOrTag } from "@/lib/ref-name";
import { objectIdOf } from "@/lib/ref-object";
import { unique, without } from "@/lib/sets";
import { isFullCommitId } from "../objects/commit-ids";
import type { GitServerPool } from "../pool/git-server-pool";
import { readRefsNow } from "./push-ref-update";
import { isBuiltOn, type OpenServers, readRefsToKeep } from "./read-refs-to-keep";

const ANSWERING_MS = 15_000;

/** Asks servers one thing; undefined where there are none. */
async function withServers<Answer>(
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
    Array.from(refs ?? [], ([name, place]) => ({ name, ...place })).filter(({ name }) => isBranchOrTag(name)),
  );
  const hasAllTold = served?.every((refs) => refs !== undefined);
  const refs = [...(state && !hasAllTold ? getStateRefs(state) : []), ...told];
  return [...new Map(refs.map((ref) => [`${ref.name} ${objectIdOf(ref)}`, ref])).values()];
}

/** Branches and tags of somebody who joins, whose git servers follow the repository from then on. */
interface OwnBranches {
  /** Those that the repository has elsewhere, or not at all. */
  readonly differing: readonly PlacedRef[];
  /** Of these, what no git server of the repository has. */
  readonly onlyThere: readonly PlacedRef[];
}

export async function findOwnBranches(
  announcement: NostrEvent,
  state: NostrEvent | undefined,
  standing: readonly PlacedRef[],
  cloneUrls: readonly string[],
  openServers: OpenServers,
): Promise<OwnBranches> {
  const places = new Set(standing.map((ref) => `${ref.name} ${objectIdOf(ref)}`));
  const refs = await readOwnRefs(announcement, state, openServers);
  const differing = refs.filter((ref) => !places.has(`${ref.name} ${objectIdOf(ref)}`));
  if (differing.length === 0) return { differing, onlyThere: [] };
  const others = without(cloneUrls, getRepoCloneUrls(announcement));
  const found = await withServers(openServers, others, (pool, signal) =>
    pool.probeOnNetwork(unique(differing.map(idOf)), signal),
  );
  return { differing, onlyThere: differing.filter((ref) => !found?.has(idOf(ref))) };
}

/** Where branches still are after merges that no git server took, though their state says otherwise. */
export async function findUnmovedBranches(pool: GitServerPool): Promise<readonly PlacedRef[]> {
  const shown = Array.from(pool.getState().authoritativeRefs).flatMap(
    ([name, { commitId, signed, isSubstitute }]) =>
      signed && isSubstitute ? { name, commitId, lost: signed.commitId.toLowerCase() } : [],
  );
  // A slow push may have arrived since the page looked, and would be taken back.
  const ids = shown.map(({ lost }) => lost).filter(isFullCommitId);
  const arrived = await pool.probeOnNetwork(ids, AbortSignal.timeout(ANSWERING_MS));
  return shown.flatMap(({ lost, ...ref }) => (arrived.has(lost) ? [] : ref));
}

/** Where somebody's own git servers have a branch at several commits, the one that is built on the others; none if they parted. */
export async function findNewestVersions(
  refs: readonly PlacedRef[],
  cloneUrls: readonly string[],
  openServers: OpenServers,
): Promise<readonly PlacedRef[]> {
  const versionsOf = ({ name }: PlacedRef) => refs.filter((ref) => ref.name === name);
  if (unique(refs.map(({ name }) => name)).length === refs.length) return refs;
  const areNewest = await withServers(openServers, cloneUrls, (pool) =>
    Promise.all(
      refs.map(async (ref) => {
        const others = without(versionsOf(ref), [ref]);
        const found = await Promise.all(
          others.map(({ commitId }) => isBuiltOn(ref.commitId, commitId, pool)),
        );
        return found.every(Boolean);
      }),
    ),
  );
  return refs.filter((_, place) => areNewest?.[place]);
}

const idOf = (ref: PlacedRef) => objectIdOf(ref).toLowerCase();

/** The branches and tags that only those git servers have which are to go, and none of those that stay. */
export async function findLeftBehind(
  refs: readonly PlacedRef[],
  going: readonly string[],
  staying: readonly string[],
  openServers: OpenServers,
): Promise<PlacedRef[]> {
  if (going.length === 0 || refs.length === 0) return [];
  const ids = unique(refs.map(idOf));
  const [gone, kept] = await Promise.all(
    [going, staying].map((cloneUrls) =>
      withServers(openServers, cloneUrls, (pool, signal) => pool.probeOnNetwork(ids, signal)),
    ),
  );
  return refs.filter((ref) => gone?.has(idOf(ref)) && !kept?.has(idOf(ref)));
}

/** Each is asked for by itself, and nobody reads a longer list. */
const MOST_SIGNED = 5;

/**
 * The first signed branches and tags that go with git servers: each of those that stay says that it lacks them. Until they
 * are elsewhere, nobody may go.
 */
export async function findSignedLeftBehind(
  state: NostrEvent | undefined,
  going: readonly string[],
  staying: readonly string[],
  openServers: OpenServers,
): Promise<readonly PlacedRef[]> {
  const refs = await findLeftBehind(state ? getStateRefs(state) : [], going, staying, openServers);
  const first = refs.slice(0, MOST_SIGNED);
  if (first.length === 0) return [];
  const areNowhere = await withServers(openServers, staying, (pool, signal) =>
    Promise.all(first.map((ref) => pool.isNowhere(idOf(ref), signal))),
  );
  return first.filter((_, place) => areNowhere?.[place]);
}

/**
 * What somebody gone had pushed, once the repository names other git servers. What only those have that go can be fetched
 * from nowhere then: nobody may sign it any more.
 */
export async function readRefsAfterMove(
  repo: RepositoryView,
  latest: NostrEvent | undefined,
  staying: readonly string[],
  openServers: OpenServers,
): Promise<Record<"kept" | "leftBehind", readonly PlacedRef[]>> {
  const following = staying.filter(isGraspCloneUrl);
  const refs = await readRefsToKeep(repo, latest, openServers).catch((error: unknown): PlacedRef[] => {
    if (following.length > 0) throw error;
    return []; // none is left that would drop anything: nobody stays because their git server is gone for good
  });
  const going = without(repo.cloneUrls, staying);
  const leftBehind = await findLeftBehind(refs, going, staying, openServers);
  if (leftBehind.length === 0) return { kept: refs, leftBehind };
  // Whichever doesn't answer now may have it as well, and would drop what nobody signs.
  const served = await withServers(openServers, following, (pool) => readRefsNow(pool, following));
  if (served?.includes(undefined)) return { kept: refs, leftBehind: [] };
  return { kept: without(refs, leftBehind), leftBehind };
}
