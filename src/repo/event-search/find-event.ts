import { matchFilter, matchFilters } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import type { NostrEvent } from "nostr-tools/pure";
import { EMPTY, map, Observable, Subject, startWith, switchMap } from "rxjs";
import { VANISH_REQUEST_KIND } from "@/events/event-kinds";
import { tagValues } from "@/events/tag-values";
import { normalizeRelayUrl, uniqueWebSocketRelayUrls } from "@/lib/relay-url";
import { deletionTombstones, eventStore, isValidEvent } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientRequest, resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";
import {
  combineReadings,
  PATIENCE_MS,
  type ProgressByRelay,
  type Reading,
  RelayProgress,
  readingOf,
} from "@/nostr/subscriptions/relay-progress";
import {
  type EventSearch,
  type EventSearchState,
  type EventSearchTarget,
  eventFinderAuthor,
  eventFinderDeletionFilters,
  eventFinderFilter,
  vanishRequestFilter,
} from "./event-search-state";

/** Relays that are asked together, under a label for the screen. */
export interface RelaySearchGroup {
  readonly label: string;
  readonly relays$: Observable<readonly string[]>;
  /** Asked only once the other groups have answered or had their time. */
  readonly deferred?: boolean;
}

/** Once a relay has told, or failed, how long to wait for the next before the deferred groups are asked as well. */
const QUIET_MS = 200;

interface SearchedGroup extends RelaySearchGroup {
  /** It is known which relays belong to it. */
  isListed: boolean;
  /** One for the relays that were named together. */
  readonly questions: RelayProgress[];
}

const relaysOf = ({ questions }: SearchedGroup): ProgressByRelay =>
  new Map(questions.flatMap((progress) => [...progress.relays]));

/**
 * Looks for one event on several groups of relays, and tells how each relay stands to that. What a relay sends only counts
 * when it is what was asked for, is signed, and the event store keeps it. Ends when the event is found: relays that don't
 * answer are asked on for as long as somebody looks.
 */
export function findEventAcrossRelayGroups(
  pool: RelayPool,
  target: EventSearchTarget,
  searchGroups: readonly RelaySearchGroup[],
): Observable<EventSearchState> {
  if (searchGroups.length === 0) return EMPTY;
  return new Observable((subscriber) => {
    const filter = eventFinderFilter(target);
    const groups = searchGroups.map((group): SearchedGroup => ({ ...group, isListed: false, questions: [] }));
    const contacted = new Set<string>();
    const deletions = new RelayProgress();
    const outcome = { settled: false, found: false, deleted: false, vanished: false };
    let countDone = 0;
    let quietTime: ReturnType<typeof setTimeout> | undefined;

    function tell() {
      subscriber.next({
        ...outcome,
        groups: groups.flatMap((group) => {
          const relays = relaysOf(group);
          return relays.size > 0 ? { label: group.label, relays } : [];
        }),
        reading: combineReadings([readingOfGroups(groups), deletions.reading]),
      });
    }

    function readingOfGroups(asked: readonly SearchedGroup[]): Reading {
      if (asked.some(({ isListed }) => !isListed)) return "loading";
      return readingOf(asked.flatMap((group) => [...relaysOf(group).values()]));
    }

    function askGroup(group: SearchedGroup) {
      const list = (relays: readonly string[]) => {
        group.isListed = true;
        const joining = uniqueWebSocketRelayUrls(relays).filter((relay) => !contacted.has(relay));
        for (const relay of joining) contacted.add(relay);
        if (joining.length > 0) askRelays(group, joining);
        noteProgress();
      };
      subscriber.add(group.relays$.subscribe({ next: list, error: () => list([]) }));
    }

    function askRelays(group: SearchedGroup, relays: readonly string[]) {
      const progress = new RelayProgress();
      group.questions.push(progress);
      subscriber.add(progress.changes$.subscribe(noteProgress));
      subscriber.add(
        // Whoever looks at an empty page sees it fill when the event is only published now.
        resilientSubscription(pool, relays, [filter], {
          retryCount: Number.POSITIVE_INFINITY,
          progress,
        }).subscribe((event) => {
          if (!isKept(event)) return;
          outcome.found = true;
          tell();
          subscriber.complete();
        }),
      );
    }

    /** Whether it is what was asked for, and the store holds it now. */
    function isKept(event: NostrEvent): boolean {
      if (!matchFilter(filter, event) || !isValidEvent(event)) return false;
      const kept = eventStore.add(event);
      if (kept && eventStore.hasEvent(kept.id)) return true;
      if (deletionTombstones.deletionOf(event)) outcome.deleted = true;
      return false;
    }

    function noteProgress() {
      if (!outcome.settled) {
        const primary = groups.filter(({ deferred }) => !deferred);
        const relays = primary.flatMap((group) => [...relaysOf(group).values()]);
        const done = relays.filter(({ isAwaited }) => !isAwaited).length;
        if (readingOfGroups(primary) !== "loading") settle();
        else if (done > countDone) {
          clearTimeout(quietTime);
          quietTime = setTimeout(settle, QUIET_MS);
        }
        countDone = done;
      }
      tell();
    }

    function settle() {
      clearTimeout(quietTime);
      if (outcome.settled || subscriber.closed) return;
      outcome.settled = true;
      for (const group of groups) if (group.deferred) askGroup(group);
      lookForDeletions();
      tell();
    }

    function lookForDeletions() {
      const author = eventFinderAuthor(target);
      const filters = eventFinderDeletionFilters(target);
      if (author) filters.push(vanishRequestFilter(author));
      const meansSearchedRelays = (request: NostrEvent) =>
        tagValues(request, "relay").some(
          (url) => url === "ALL_RELAYS" || contacted.has(normalizeRelayUrl(url)),
        );
      subscriber.add(deletions.changes$.subscribe(tell));
      subscriber.add(
        resilientRequest(pool, [...contacted], filters, {
          retryCount: Number.POSITIVE_INFINITY,
          progress: deletions,
        }).subscribe((event) => {
          if (!matchFilters(filters, event) || !isValidEvent(event)) return;
          if (event.kind !== VANISH_REQUEST_KIND) outcome.deleted = true;
          else if (meansSearchedRelays(event)) outcome.vanished = true;
          tell();
        }),
      );
    }

    subscriber.add(() => clearTimeout(quietTime));
    const lateLists = setTimeout(settle, PATIENCE_MS);
    subscriber.add(() => clearTimeout(lateLists));
    for (const group of groups) if (!group.deferred) askGroup(group);
    noteProgress();
  });
}

/** The same for a screen, with what starts it again. */
export function searchForEvent(
  target: EventSearchTarget,
  groups: readonly RelaySearchGroup[],
): Observable<EventSearch> {
  const restart$ = new Subject<void>();
  return restart$.pipe(
    startWith(undefined),
    switchMap(() => findEventAcrossRelayGroups(relayPool, target, groups)),
    map((state) => ({
      ...state,
      retry() {
        for (const { relays } of state.groups) relayPool.connectNow(relays.keys());
        restart$.next();
      },
    })),
  );
}
