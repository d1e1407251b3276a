import type { NostrEvent } from "nostr-tools/pure";
import { combineLatest, distinctUntilChanged, map, type Observable, of, startWith } from "rxjs";
import { RepositoryState } from "@/events/repository/state-event";
import { isNewerEvent, newestEventOf } from "@/lib/newest-first";
import { deletionTombstones } from "@/nostr/event-store";
import { type Reading, readingOf } from "@/nostr/subscriptions/relay-progress";
import type { ResolvedRepository } from "./repository-resolution";
import { watchStoredStates } from "./stored-states";

export interface RepositoryStateAnswer {
  /** The newest state that a maintainer signed: undefined while loading, null when none is known afterwards. */
  readonly repoState?: RepositoryState | null | undefined;
  /** How far the repository's relays have been read for it. */
  readonly stateReading: Reading;
  /** The newest state that each relay delivered, by relay URL. */
  readonly relayStateMap: ReadonlyMap<string, NostrEvent>;
}

/** Which parts of a repository the states depend on: a new object of it need not be a change for them. */
type StateSource = Pick<ResolvedRepository, "repoRelayGroup" | "replaceableProgress" | "relayStates$"> & {
  readonly identifier: string;
  readonly maintainers: readonly string[];
};

const NO_STATES: RepositoryStateAnswer = { stateReading: "read", relayStateMap: new Map() };

export function watchRepositoryStates(source: StateSource): Observable<RepositoryStateAnswer> {
  const { identifier, maintainers, repoRelayGroup, replaceableProgress, relayStates$ } = source;
  if (maintainers.length === 0) return of(NO_STATES);
  const states$ = watchStoredStates(identifier, maintainers);
  const reading$ = combineLatest([
    repoRelayGroup,
    replaceableProgress.changes$.pipe(startWith(undefined)),
  ]).pipe(
    map(([relays]) => {
      const asked = relays.flatMap((relay) => replaceableProgress.get(relay) ?? []);
      return asked.length < relays.length ? "loading" : readingOf(asked);
    }),
    distinctUntilChanged(),
  );
  let latest: RepositoryState | undefined;
  return combineLatest([states$, reading$, relayStates$]).pipe(
    map(([states, stateReading, served]) => {
      const newest = newestEventOf(states);
      if (newest?.id !== latest?.event.id) latest = newest && new RepositoryState(newest);
      return {
        repoState: latest ?? (stateReading === "loading" ? undefined : null),
        stateReading,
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
