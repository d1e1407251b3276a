import type { NostrEvent } from "applesauce-core/helpers/event";
import { useCallback, useLayoutEffect, useMemo, useState, useSyncExternalStore } from "react";
import { getStateHeadRef, getStateRefs } from "@/events/repository/state-event";
import { usePrivateGitAccess } from "../access/use-private-git-access";
import type { GitServerPool } from "./git-server-pool";
import { applyPoolStateEvent, getOrCreateGitServerPool, makePendingGitPoolState } from "./pool-registry";
import type { GitPoolState } from "./pool-state";
import type { KnownState } from "./repository-state-tracker";

export interface RepositoryGitPoolOptions {
  /** The coordinate under which the repository was opened: all who read it share a pool. */
  repository: string;
  private?: boolean;
  /** The newest state event; null when there is none, undefined while nobody knows. */
  stateEvent?: NostrEvent | null;
  /** "seed" for an event that may be older than what the repository's page knows. */
  stateEventRole?: "authoritative" | "seed";
  /** The repository was only just created, so its servers may not know it yet. */
  expectRepositoryProvisioning?: boolean;
}

export interface RepositoryGitPool {
  pool: GitServerPool | undefined;
  poolState: GitPoolState;
  /** Why a private repository can't be read. */
  privateAccessError: string | undefined;
}

function snapshotOf(event: NostrEvent | null | undefined): KnownState {
  if (!event) return event;
  return { refs: getStateRefs(event), headRef: getStateHeadRef(event), createdAt: event.created_at };
}

/** The servers of a repository, shared with everybody on the page who reads it, and what they say. */
export function useRepositoryGitPool(
  cloneUrls: readonly string[],
  options: RepositoryGitPoolOptions,
): RepositoryGitPool {
  const { repository, stateEvent, stateEventRole, expectRepositoryProvisioning } = options;
  // Private repositories are never asked for without a signature.
  const isPrivate = options.private === true;
  const access = usePrivateGitAccess(cloneUrls, isPrivate);
  const authorizationProvider = access?.authorizationProvider;
  const urlList = (isPrivate ? (access?.cloneUrls ?? []) : cloneUrls).join("\n");
  const privateAccessError = access?.error;

  const [held, setHeld] = useState<{ pool: GitServerPool; repository: string; accessScope?: string }>();
  useLayoutEffect(() => {
    if (urlList === "") return;
    const pool = getOrCreateGitServerPool({
      cloneUrls: urlList.split("\n"),
      repository,
      authorizationProvider,
      expectRepositoryProvisioning,
    });
    setHeld({ pool, repository, accessScope: authorizationProvider?.accessScope });
  }, [urlList, repository, authorizationProvider, expectRepositoryProvisioning]);
  const isCurrent =
    urlList !== "" &&
    held?.repository === repository &&
    held.accessScope === authorizationProvider?.accessScope;
  const pool = isCurrent ? held.pool : undefined;

  // Before the subscription below, so that the first round of questions begins with it.
  const state = useMemo(() => snapshotOf(stateEvent), [stateEvent]);
  useLayoutEffect(() => {
    if (pool) applyPoolStateEvent(pool, state, stateEventRole);
  }, [pool, state, stateEventRole]);

  const poolState = useSyncExternalStore(
    useCallback((onChange) => pool?.subscribe(onChange) ?? (() => {}), [pool]),
    () => pool?.getState(),
  );
  const pending = useMemo(
    () => makePendingGitPoolState(urlList !== "", privateAccessError),
    [urlList, privateAccessError],
  );
  return { pool, poolState: poolState ?? pending, privateAccessError };
}
