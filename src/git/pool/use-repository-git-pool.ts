import type { NostrEvent } from "applesauce-core/helpers/event";
import {
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useState,
  useSyncExternalStore,
} from "react";
import { getStateHeadRef, getStateRefs } from "@/events/repository/state-event";
import { usePrivateGitAccess } from "../access/use-private-git-access";
import type { GitServerPool } from "./git-server-pool";
import { applyPoolStateEvent, getOrCreateGitServerPool, makePendingGitPoolState } from "./pool-registry";
import type { GitPoolState } from "./pool-state";
import type { KnownState } from "./repository-state-tracker";

interface RepositoryGitPoolOptions {
  /** The coordinate under which the repository was opened: all who read it share a pool. */
  repository: string;
  private?: boolean;
  /** The newest state event; null when there is none, undefined while nobody knows. */
  stateEvent?: NostrEvent | null;
}

export interface RepositoryGitPool {
  pool: GitServerPool | undefined;
  /** What stands for the state of the servers while there is no pool. */
  pendingState: GitPoolState;
  /** Why a private repository can't be read. */
  privateAccessError: string | undefined;
}

/** Whether there are servers to read from, if only once they are connected. */
export function hasGitServers({ pool, pendingState }: RepositoryGitPool): boolean {
  return pool !== undefined || pendingState.loading;
}

export function stateSnapshot(event: NostrEvent | null | undefined): KnownState {
  if (!event) return event;
  return { refs: getStateRefs(event), headRef: getStateHeadRef(event), createdAt: event.created_at };
}

/** Opens the servers of a repository, which everybody on the page who reads it shares, and keeps them open. */
export function useRepositoryGitPool(
  cloneUrls: readonly string[],
  options: RepositoryGitPoolOptions,
): RepositoryGitPool {
  const { repository, stateEvent } = options;
  // Private repositories are never asked for without a signature.
  const isPrivate = options.private === true;
  const access = usePrivateGitAccess(cloneUrls, isPrivate);
  const authorizationProvider = access?.authorizationProvider;
  const urlList = (isPrivate ? (access?.cloneUrls ?? []) : cloneUrls).join("\n");
  const privateAccessError = access?.error;

  const state = useMemo(() => stateSnapshot(stateEvent), [stateEvent]);
  const [held, setHeld] = useState<{ pool: GitServerPool; repository: string; accessScope?: string }>();
  /** The first round of questions begins with the signed state, if it is known. */
  const subscribe = useEffectEvent((pool: GitServerPool) => {
    applyPoolStateEvent(pool, state);
    return pool.subscribe(() => {}, urlList.split("\n"));
  });
  // The servers are asked before the page draws what shows their answers: that takes a while.
  useLayoutEffect(() => {
    if (urlList === "") return;
    const pool = getOrCreateGitServerPool({
      cloneUrls: urlList.split("\n"),
      repository,
      authorizationProvider,
    });
    setHeld({ pool, repository, accessScope: authorizationProvider?.accessScope });
    return subscribe(pool);
  }, [urlList, repository, authorizationProvider]);
  const isCurrent =
    urlList !== "" &&
    held?.repository === repository &&
    !held.pool.isDisposed &&
    held.accessScope === authorizationProvider?.accessScope;
  const pool = isCurrent ? held.pool : undefined;

  useLayoutEffect(() => {
    if (pool) applyPoolStateEvent(pool, state);
  }, [pool, state]);

  useEffect(() => pool?.subscribe(() => {}), [pool]); // it stays open while its list of servers grows
  return useMemo(
    () => ({
      pool,
      pendingState: makePendingGitPoolState(urlList !== "", privateAccessError),
      privateAccessError,
    }),
    [pool, urlList, privateAccessError],
  );
}

/** What the servers say, for those parts of the page that show it: it changes often. */
export function usePoolState(git: RepositoryGitPool): GitPoolState {
  return usePoolStatePart(git, wholeState);
}

const wholeState = (state: GitPoolState) => state;

/** The same for what needs little of it: redraws only with what `choose` gives, a text or a part that stays the same. */
export function usePoolStatePart<Part>(
  { pool, pendingState }: RepositoryGitPool,
  choose: (state: GitPoolState) => Part,
): Part {
  return useSyncExternalStore(
    useCallback(
      (onChange) => {
        const changes = pool?.observable.subscribe(onChange);
        return () => changes?.unsubscribe();
      },
      [pool],
    ),
    () => choose(pool?.getState() ?? pendingState),
  );
}
