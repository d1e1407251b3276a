import { matchFilter, matchFilters } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import type { NostrEvent } from "nostr-tools/pure";
import {
  EMPTY,
  finalize,
  map,
  Observable,
  Subject,
  scan,
  startWith,
  switchMap,
  takeUntil,
  tap,
  timer,
} from "rxjs";
import { VANISH_REQUEST_KIND } from "@/events/event-kinds";
import { tagValues } from "@/events/tag-values";
import { normalizeRelayUrl, uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { deletionTombstones, eventStore, isValidEvent } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientRequest } from "@/nostr/subscriptions/many-relays-subscription";
import { RelayProgress } from "@/nostr/subscriptions/relay-progress";
import {
  EVENT_FINDER_INITIAL_STATE,
  type EventSearch,
  type EventSearchTarget,
  type EventSearchUpdate,
  eventFinderAuthor,
  eventFinderDeletionFilters,
  eventFinderFilter,
  eventSearchReducer,
  vanishRequestFilter,
} from "./event-search-state";

/** Relays that are asked together, under a label for the screen. */
export interface RelaySearchGroup {
  readonly label: string;
  readonly relays$: Observable<readonly string[]>;
  /** Asked only once the other groups have answered or had their time. */
  readonly deferred?: boolean;
}

export interface EventSearchOptions {
  /** How long no relay may have ended before the first groups count as answered. */
  settleTime?: number;
  /** When the deferred groups are asked at the latest. */
  deferTimeout?: number;
  /** How long each relay has. */
  relayTimeout?: number;
}

/**
 * Looks for one event on several groups of relays, and tells of each relay how it fares. What a relay sends only counts
 * when it is what was asked for, is signed, and the event store keeps it. Ends when the event is found, or when every
 * relay has had its turn.
 */
export function findEventAcrossRelayGroups(
  pool: RelayPool,
  target: EventSearchTarget,
  groups: readonly RelaySearchGroup[],
  { settleTime = 200, deferTimeout = 4000, relayTimeout = 8000 }: EventSearchOptions = {},
): Observable<EventSearchUpdate> {
  if (groups.length === 0) return EMPTY;
  return new Observable((subscriber) => {
    const filter = eventFinderFilter(target);
    const primaryGroups = groups.filter((group) => !group.deferred);
    const contacted = new Set<string>();
    const exhausted = new Set<RelaySearchGroup>();
    let isSettled = false;
    let areDeletionsChecked = false;
    let quietTimer: ReturnType<typeof setTimeout> | undefined;
    const deferTimer = setTimeout(settle, deferTimeout);
    subscriber.add(() => {
      clearTimeout(quietTimer);
      clearTimeout(deferTimer);
    });

    function searchGroup(group: RelaySearchGroup) {
      const started = new Set<string>();
      const pending = new Set<string>();
      const exhaust = () => {
        if (pending.size > 0 || exhausted.has(group)) return;
        exhausted.add(group);
        subscriber.next({ type: "group-exhausted", group: group.label });
        if (primaryGroups.every((primary) => exhausted.has(primary))) settle();
        concludeWhenDone();
      };
      subscriber.add(
        group.relays$.subscribe({
          next(relays) {
            const joining = uniqueWebSocketRelayUrls(relays).filter((relay) => !started.has(relay));
            for (const relay of joining) {
              started.add(relay);
              pending.add(relay);
            }
            for (const relay of joining) {
              askRelay(group, relay, () => {
                pending.delete(relay);
                if (!group.deferred) restartQuietTime();
                exhaust();
              });
            }
            if (started.size === 0) exhaust();
          },
          error: exhaust,
        }),
      );
    }

    function askRelay({ label: group }: RelaySearchGroup, relay: string, onEnd: () => void) {
      contacted.add(relay);
      subscriber.next({ type: "relay-connecting", relay, group });
      const connection = pool.relay(relay);
      let hasConnected = connection.connected;
      const progress = new RelayProgress();
      const opening = connection.open$.subscribe(() => {
        hasConnected = true;
      });
      let isOutOfTime = false;
      const timeIsUp = timer(relayTimeout).pipe(
        tap(() => {
          isOutOfTime = true;
        }),
      );
      subscriber.add(
        resilientRequest(pool, [relay], [filter], { progress })
          .pipe(
            takeUntil(timeIsUp),
            finalize(() => opening.unsubscribe()),
          )
          .subscribe({
            next(event) {
              const kept = keep(event);
              if (!kept) return;
              subscriber.next({ type: "relay-found", relay, group, event: kept });
              subscriber.complete();
            },
            complete() {
              if (progress.isUpToDate(relay)) subscriber.next({ type: "relay-eose", relay, group });
              else {
                const kind = !isOutOfTime ? "error" : hasConnected ? "timeout" : "connection-failed";
                subscriber.next({ type: "relay-error", relay, group, kind });
              }
              onEnd();
            },
          }),
      );
      subscriber.next({ type: "relay-searching", relay, group });
    }

    /** The event as the store holds it now; nothing when it isn't what was asked for, or isn't kept. */
    function keep(event: NostrEvent): NostrEvent | undefined {
      if (!matchFilter(filter, event) || !isValidEvent(event)) return undefined;
      const kept = eventStore.add(event);
      if (kept && eventStore.hasEvent(kept.id)) return kept;
      const deletion = deletionTombstones.deletionOf(event);
      if (deletion) subscriber.next({ type: "deletion-found", event: deletion });
      return undefined;
    }

    function restartQuietTime() {
      clearTimeout(quietTimer);
      quietTimer = setTimeout(settle, settleTime);
    }

    function settle() {
      if (isSettled || subscriber.closed) return;
      isSettled = true;
      for (const group of groups) if (group.deferred) searchGroup(group);
      subscriber.next({ type: "settled" });
      checkDeletions();
    }

    function checkDeletions() {
      const author = eventFinderAuthor(target);
      const filters = eventFinderDeletionFilters(target);
      if (author) filters.push(vanishRequestFilter(author));
      const meansSearchedRelays = (request: NostrEvent) =>
        tagValues(request, "relay").some(
          (url) => url === "ALL_RELAYS" || contacted.has(normalizeRelayUrl(url)),
        );
      const answers = resilientRequest(pool, filters.length > 0 ? [...contacted] : [], filters);
      subscriber.add(
        answers.pipe(takeUntil(timer(relayTimeout))).subscribe({
          next(event) {
            if (!matchFilters(filters, event) || !isValidEvent(event)) return;
            if (event.kind !== VANISH_REQUEST_KIND) subscriber.next({ type: "deletion-found", event });
            else if (meansSearchedRelays(event)) subscriber.next({ type: "vanish-found", event });
          },
          complete() {
            areDeletionsChecked = true;
            concludeWhenDone();
          },
        }),
      );
    }

    function concludeWhenDone() {
      if (!areDeletionsChecked || exhausted.size < groups.length) return;
      subscriber.next({ type: "concluded-not-found" });
      subscriber.complete();
    }

    for (const group of primaryGroups) searchGroup(group);
    if (primaryGroups.length === 0) settle();
  });
}

/** The same for a screen: how the search stands, and what starts it again. */
export function searchForEvent(
  target: EventSearchTarget,
  groups: readonly RelaySearchGroup[],
  options?: EventSearchOptions,
): Observable<EventSearch> {
  const restart$ = new Subject<void>();
  const retry = () => restart$.next();
  return restart$.pipe(
    startWith(undefined),
    switchMap(() =>
      findEventAcrossRelayGroups(relayPool, target, groups, options).pipe(
        scan(eventSearchReducer, EVENT_FINDER_INITIAL_STATE),
        map((state) => ({ ...state, retry })),
      ),
    ),
  );
}
