import type { NostrEvent } from "applesauce-core/helpers/event";
import { throwIfAborted } from "@/lib/abort-signals";
import type { PackableObject } from "../objects/git-objects";
import type { GitServerPool } from "../pool/git-server-pool";
import { MOST_COMMITS_APART } from "../pool/history-queries";
import { readPackableObjects } from "../wire/commit-reads";
import type { RefUpdate } from "../wire/receive-pack";
import type { InfoRefs } from "../wire/ref-advertisement";
import { readServerRefs, refsToldSoon } from "./push-rivals";
import { type PushProgress, pushToGraspServers, type TakenPush } from "./push-to-grasp-servers";

interface PushOptions {
  /** The GRASP clone URLs to push to. */
  targetCloneUrls: readonly string[];
  /** The state that was announced, or the one before it: servers are brought to all of it. */
  currentStateEvent: NostrEvent | undefined;
  /** Further servers to read missing objects from. */
  fallbackUrls?: readonly string[];
  signal?: AbortSignal;
  onUpdate?: (progress: PushProgress) => void;
}

/**
 * A commit or tag with all that it leads to, but for what somebody has who has the others; undefined when no server
 * gives that.
 */
export function getPackableObjects(
  pool: GitServerPool,
  id: string,
  have: readonly string[],
  signal?: AbortSignal,
  fallbackUrls?: readonly string[],
): Promise<PackableObject[] | undefined> {
  return pool.withFallback(
    signal,
    (server, readSignal) => readPackableObjects(server, id, have, readSignal),
    fallbackUrls,
  );
}

/** Undefined for a server that doesn't tell them soon. */
export type ServerRefsNow = InfoRefs["refs"] | undefined;

/** What the servers have at this moment: what the pool knows of them may be some minutes old. */
export async function readRefsNow(
  { access }: GitServerPool,
  cloneUrls: readonly string[],
): Promise<ServerRefsNow[]> {
  const { authorizationProvider } = access;
  const readings = cloneUrls.map((cloneUrl) => readServerRefs(cloneUrl, { authorizationProvider }));
  return (await refsToldSoon(readings)).map((server) => server?.refs);
}

/** Moves a ref on all GRASP servers: completes with the first that has taken it, while the others go on. */
export async function pushRefUpdate(
  pool: GitServerPool,
  objects: readonly PackableObject[],
  refUpdate: RefUpdate,
  { targetCloneUrls, currentStateEvent, fallbackUrls, signal, onUpdate }: PushOptions,
): Promise<TakenPush> {
  const pushSignal = pool.access.operationSignal(signal);
  throwIfAborted(pushSignal);

  const progress = await pushToGraspServers({
    cloneUrls: targetCloneUrls,
    objects,
    refUpdate,
    currentStateEvent,
    fetchCatchUpObjects: (id, have) => getPackableObjects(pool, id, have, pushSignal, fallbackUrls),
    isAncestor: async (commitId, tip) => {
      const depth = MOST_COMMITS_APART;
      const history = await pool.getCommitHistory(tip, depth, pushSignal, fallbackUrls, commitId);
      if (history?.some(({ hash }) => hash === commitId)) return true;
      return history && pool.isWholeHistory(history, Number.POSITIVE_INFINITY) ? false : undefined;
    },
    authorizationProvider: pool.access.authorizationProvider,
    signal: pushSignal,
    onUpdate: (current) => {
      if (pushSignal.aborted) return;
      if (current.pendingCount === 0) pool.refreshAdvertisedRefs();
      onUpdate?.(current);
    },
  });
  throwIfAborted(pushSignal);
  if (progress.pendingCount > 0) pool.refreshAdvertisedRefs();
  return progress;
}
