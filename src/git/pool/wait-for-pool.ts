import { filter, firstValueFrom, fromEvent, takeUntil } from "rxjs";
import type { InfoRefs } from "../wire/ref-advertisement";
import type { GitServerPool } from "./git-server-pool";
import type { GitPoolState } from "./pool-state";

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

export function haveAllServersAnswered({ urls, loading }: GitPoolState): boolean {
  return !loading && urls.size > 0 && [...urls.values()].every(({ status }) => status !== "untested");
}

/** The refs as they are shown, as soon as there are any; undefined when no server can be reached. */
export async function waitForInfoRefs(
  pool: GitServerPool,
  signal: AbortSignal,
): Promise<InfoRefs | undefined> {
  const hasFailed = ({ loading, health, error }: GitPoolState) =>
    !loading && (health === "all-failed" || error !== undefined);
  await waitForPool(pool, signal, (state) => pool.getEffectiveInfoRefs() !== undefined || hasFailed(state));
  return pool.getEffectiveInfoRefs();
}
