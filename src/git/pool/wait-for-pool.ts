import { filter, firstValueFrom, fromEvent, takeUntil } from "rxjs";
import type { GitServerPool } from "./git-server-pool";
import { areRefsKnown, type GitPoolState } from "./pool-state";

/** The first state of its kind, beginning with the present one; when the signal aborts, the state as it is. */
export async function waitForPool(
  pool: GitServerPool,
  signal: AbortSignal,
  isAwaited: (state: GitPoolState) => boolean,
): Promise<GitPoolState> {
  if (signal.aborted) return pool.getState();
  const states = pool.observable.pipe(filter(isAwaited), takeUntil(fromEvent(signal, "abort")));
  return firstValueFrom(states, { defaultValue: pool.getState() });
}

/** Whether the servers were asked, and the signed commit looked for on all that answer. Only then is a thing missing. */
export function isConcluded({ loading, pulling, lastCheckedAt, error }: GitPoolState): boolean {
  return !loading && !pulling && (lastCheckedAt !== undefined || error !== undefined);
}

/** The refs as they are shown, as soon as anybody has told them; undefined when no server can be reached. */
export async function waitForRefs(
  pool: GitServerPool,
  signal: AbortSignal,
): Promise<GitPoolState["effectiveRefs"] | undefined> {
  const hasFailed = ({ loading, health, error }: GitPoolState) =>
    !loading && (health === "all-failed" || error !== undefined);
  const state = await waitForPool(pool, signal, (next) => areRefsKnown(next) || hasFailed(next));
  return areRefsKnown(state) ? state.effectiveRefs : undefined;
}
