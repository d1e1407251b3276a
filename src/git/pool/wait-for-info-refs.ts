import { filter, firstValueFrom, fromEvent, map, takeUntil } from "rxjs";
import type { InfoRefs } from "../wire/ref-advertisement";
import type { GitServerPool } from "./git-server-pool";

/** The refs as they are shown, as soon as a server has answered; undefined when none can be reached. */
export function waitForInfoRefs(pool: GitServerPool, signal: AbortSignal): Promise<InfoRefs | undefined> {
  const known = pool.getEffectiveInfoRefs();
  if (known || signal.aborted) return Promise.resolve(known);
  const answers = pool.observable.pipe(
    map(({ loading, health, error }) => {
      const hasFailed = !loading && (health === "all-failed" || error !== undefined);
      return { infoRefs: pool.getEffectiveInfoRefs(), hasFailed };
    }),
    filter(({ infoRefs, hasFailed }) => infoRefs !== undefined || hasFailed),
    map(({ infoRefs }) => infoRefs),
    takeUntil(fromEvent(signal, "abort")),
  );
  return firstValueFrom(answers, { defaultValue: undefined });
}
