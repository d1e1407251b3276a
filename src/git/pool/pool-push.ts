/*
 * Collects the objects that a server lacks and moves a ref on the GRASP servers. The push itself
 * is done by pushToGraspServers, which gets two callbacks that read from the pool: one for objects
 * that a lagging server needs first, one to tell whether a commit is an ancestor of another. All
 * of these reads and the push share one signal.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { throwIfAborted } from "@/lib/abort-signals";
import { packDepthForRange } from "../commit-graph";
import { type PackableObject, ZERO_OBJECT_ID } from "../objects/git-objects";
import { type FetchCatchUpObjects, type PushProgress, pushToGraspServers } from "../push-to-grasp-servers";
import { readPackableObjects } from "../wire/commit-reads";
import type { RefUpdate } from "../wire/receive-pack";
import type { GitServerPool } from "./git-server-pool";

const HISTORY_DEPTH = 200;
/** So far may a server lag behind. */
const MOST_COMMITS_BEHIND = 5_000;

export interface PushOptions {
  /** The GRASP clone URLs to push to. */
  targetCloneUrls: readonly string[];
  /** The state before the update. */
  currentStateEvent: NostrEvent | undefined;
  /** Further servers to read missing objects from. */
  fallbackUrls?: readonly string[];
  signal?: AbortSignal;
  /**
   * May still be called after the push has completed, while slower servers go on.
   */
  onUpdate?: (progress: PushProgress) => void;
}

/** All objects from the stop commit, which the receiver has, to the tip; undefined when no server gives them. */
export async function getPackableObjectsForCommitRange(
  pool: GitServerPool,
  tip: string,
  stopCommit?: string,
  signal?: AbortSignal,
  fallbackUrls?: readonly string[],
  depth = HISTORY_DEPTH,
): Promise<PackableObject[] | undefined> {
  // The zero id stands for no commit, so the range then has no stop and nothing is assumed to be
  // at the receiver.
  const known = stopCommit === ZERO_OBJECT_ID ? undefined : stopCommit;
  const history = await pool.getCommitHistory(tip, depth, signal, fallbackUrls, known);
  if (!history || signal?.aborted) return undefined;
  const steps = packDepthForRange(history, tip, known);
  const have = known ? [known] : [];
  return pool.withFallback(
    signal,
    (server, readSignal) => readPackableObjects(server, tip, steps, readSignal, have),
    fallbackUrls,
  );
}

/** Moves a ref on all GRASP servers: completes with the first that has taken it, while the others go on. */
export async function pushRefUpdate(
  pool: GitServerPool,
  objects: readonly PackableObject[],
  refUpdate: RefUpdate,
  { targetCloneUrls, currentStateEvent, fallbackUrls, signal, onUpdate }: PushOptions,
): Promise<PushProgress> {
  const pushSignal = pool.access.operationSignal(signal);
  throwIfAborted(pushSignal);

  const fetchCatchUpObjects: FetchCatchUpObjects = async (tip, known, extraIds) => {
    if (tip === ZERO_OBJECT_ID) return undefined;
    const missing = await getPackableObjectsForCommitRange(pool, tip, known, pushSignal, fallbackUrls);
    for (const id of extraIds) {
      // Without the range the extras are of no use, and an id that the range already brought isn't
      // read twice.
      if (!missing || missing.some(({ hash }) => hash === id)) continue;
      const extra = await pool.withFallback(
        pushSignal,
        (server, readSignal) => readPackableObjects(server, id, 1, readSignal),
        fallbackUrls,
      );
      // One extra that can't be read voids the whole catch-up, rather than passing on an
      // incomplete set.
      if (!extra?.some(({ hash }) => hash === id)) return undefined;
      missing.push(...extra);
    }
    return missing;
  };

  const progress = await pushToGraspServers({
    cloneUrls: targetCloneUrls,
    objects,
    refUpdate,
    currentStateEvent,
    fetchCatchUpObjects,
    isAncestor: async (commitId, tip) => {
      const history = await pool.getCommitHistory(
        tip,
        MOST_COMMITS_BEHIND,
        pushSignal,
        fallbackUrls,
        commitId,
      );
      // Also false when the history couldn't be read or the commit lies beyond the depth asked
      // for.
      return history?.some(({ hash }) => hash === commitId) ?? false;
    },
    authorizationProvider: pool.access.authorizationProvider,
    signal: pushSignal,
    onUpdate: (current) => {
      if (pushSignal.aborted) return;
      // The last server has answered, so the advertised refs are read again in their final state.
      if (current.pendingCount === 0) pool.refreshAdvertisedRefs();
      onUpdate?.(current);
    },
  });
  throwIfAborted(pushSignal);
  // Here the first server has the ref and others are still pending; with none pending, onUpdate is
  // where the refresh happens.
  if (progress.pendingCount > 0) pool.refreshAdvertisedRefs();
  return progress;
}
