import type { NostrEvent } from "nostr-tools/pure";
import { combineLatest, distinctUntilChanged, map, type Observable, of, startWith } from "rxjs";
import { RepositoryState } from "@/events/repository/state-event";
import { isNewerEvent, newestEventOf } from "@/lib/newest-first";
import { deletionTombstones } from "@/nostr/event-store";
import type { ResolvedRepository } from "./repository-resolution";
import { watchStoredStates } from "./stored-states";

export interface RepositoryStateAnswer {
  /** The newest state that a maintainer signed: undefined while loading, null when there is none. */
  readonly repoState?: RepositoryState | null | undefined;
  /** Every relay of the repository has told its state, or had its time. */
  readonly repoRelayEose: boolean;
  /** The newest state that each relay delivered, by relay URL. */
  readonly relayStateMap: ReadonlyMap<string, NostrEvent>;
}

/** Which parts of a repository the states depend on: a new object of it need not be a change for them. */
export type StateSource = Pick<
  ResolvedRepository,
  "repoRelayGroup" | "replaceableCoverage" | "relayStates$"
> & {
  readonly identifier: string;
  readonly maintainers: readonly string[];
};

const NO_STATES: RepositoryStateAnswer = { repoRelayEose: true, relayStateMap: new Map() };

export function watchRepositoryStates(source: StateSource): Observable<RepositoryStateAnswer> {
  const { identifier, maintainers, repoRelayGroup, replaceableCoverage, relayStates$ } = source;
  if (maintainers.length === 0) return of(NO_STATES);
  const states$ = watchStoredStates(identifier, maintainers);
  const settled$ = combineLatest([
    repoRelayGroup,
    replaceableCoverage.changes$.pipe(startWith(undefined)),
  ]).pipe(
    map(([relays]) => relays.every((relay) => replaceableCoverage.get(relay)?.isAwaited === false)),
    distinctUntilChanged(),
  );
  let latest: RepositoryState | undefined;
  return combineLatest([states$, settled$, relayStates$]).pipe(
    map(([states, repoRelayEose, served]) => {
      const newest = newestEventOf(states);
      if (newest?.id !== latest?.event.id) latest = newest && new RepositoryState(newest);
      return {
        repoState: latest ?? (repoRelayEose ? null : undefined),
        repoRelayEose,
        relayStateMap: newestByRelay(served, maintainers),
      };
    }),
  );
}

function newestByRelay(
  served: ReadonlyMap<string, readonly NostrEvent[]>,
  maintainers: readonly string[],
): Map<string, NostrEvent> {
  const newest = new Map<string, NostrEvent>();
  for (const [relay, states] of served) {
    for (const state of states) {
      if (!maintainers.includes(state.pubkey) || deletionTombstones.check(state)) continue;
      const known = newest.get(relay);
      if (!known || isNewerEvent(state, known)) newest.set(relay, state);
    }
  }
  return newest;
}
