import type { Filter } from "applesauce-core/helpers/filter";
import { getSeenRelays } from "applesauce-core/helpers/relays";
import type { NostrEvent } from "nostr-tools/pure";
import {
  BehaviorSubject,
  combineLatest,
  debounceTime,
  distinctUntilChanged,
  filter,
  from,
  map,
  Observable,
  of,
  shareReplay,
  startWith,
  switchMap,
} from "rxjs";
import { knownAnnouncements } from "@/events/authority/maintainer-graph";
import type { RepositoryView } from "@/events/authority/repository-view";
import { repoCoordinate } from "@/events/coordinates";
import { DELETION_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import { tagValue } from "@/events/tag-values";
import { isNewerEvent } from "@/lib/newest-first";
import { normalizeRelayUrl } from "@/lib/relay-url";
import { sameStringList, sortedUnique } from "@/lib/sets";
import { eventStore, isValidEvent } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";
import { RelayProgress } from "@/nostr/subscriptions/relay-progress";
import { createReplaceableWriteWindow } from "../write-preflight/replaceable-write-window";
import { filtersForAnnouncements } from "./announcement-discovery";
import type { FollowedReplaceables } from "./repository-resolution";
import { storedStatesShown, watchStoredStates } from "./stored-states";

const CANDIDATES_REST_MS = 1000;

interface People {
  /** Whose states are asked for. */
  readonly stateAuthors: readonly string[];
  /** Whose announcements say who belongs to the repository, and whose deletion requests take one or a state away. */
  readonly announcers: readonly string[];
}

function peopleOf(repo: RepositoryView | undefined): People {
  if (!repo) return { stateAuthors: [], announcers: [] };
  const { confirmedMaintainers, invitedMaintainers, departedMaintainers } = repo;
  const { discoveryPubkeys, historyPubkeys } = repo;
  return {
    // Who is invited will mostly turn out to be confirmed in a moment. Asking anew then would bring every state again,
    // and that of a large repository has a hundred kilobytes. What somebody gone had pushed, only their own state proves.
    stateAuthors: sortedUnique([...confirmedMaintainers, ...invitedMaintainers, ...departedMaintainers]),
    announcers: sortedUnique([...discoveryPubkeys, ...historyPubkeys, ...confirmedMaintainers]),
  };
}

function samePeople(a: People, b: People): boolean {
  return sameStringList(a.stateAuthors, b.stateAuthors) && sameStringList(a.announcers, b.announcers);
}

/** Relays take a few filters at once. */
const MOST_KNOWN_STATES = 3;
/** A state that names fewer branches and tags has some kilobytes. */
const MANY_REFS = 50;

/**
 * Asks for states but for those that are known and large: that of a thousand branches and tags has a hundred kilobytes, and
 * each relay would send it again with every visit. Older ones are asked for, too: they tell which relays lag behind. What
 * stays unseen until somebody writes is another state of the same second.
 */
export function filtersForOtherStates(identifier: string, authors: readonly string[]): Filter[] {
  const ofAuthors = (pubkeys: readonly string[]) => ({
    kinds: [REPO_STATE_KIND],
    authors: [...pubkeys],
    "#d": [identifier],
  });
  const known = authors
    .flatMap((author) => eventStore.getReplaceable(REPO_STATE_KIND, author, identifier) ?? [])
    .filter(({ tags }) => tags.length > MANY_REFS)
    .slice(0, MOST_KNOWN_STATES);
  const others = authors.filter((author) => !known.some(({ pubkey }) => pubkey === author));
  return [
    ...(others.length > 0 ? [ofAuthors(others)] : []),
    ...known.flatMap(({ pubkey, created_at }) => [
      { ...ofAuthors([pubkey]), since: created_at + 1 },
      { ...ofAuthors([pubkey]), until: created_at - 1 },
    ]),
  ];
}

/** The announcements and states that a deletion request may name by their ids. */
function watchCandidates(identifier: string, repo: RepositoryView | undefined): Observable<string[]> {
  if (!repo) return of([]);
  return watchStoredStates(identifier, repo.confirmedMaintainers).pipe(
    map((states) => sortedUnique([...knownAnnouncements(repo), ...states].map(({ id }) => id))),
  );
}

/**
 * Keeps the announcements, states and deletions of a repository current in the event store, and tells how far each
 * relay has been read: every rewrite of an announcement or state relies on that.
 */
export function followReplaceables(
  identifier: string,
  repo$: Observable<RepositoryView | undefined>,
  relays$: Observable<readonly string[]>,
): Observable<FollowedReplaceables> {
  return new Observable((subscriber) => {
    const repository$ = repo$.pipe(shareReplay({ bufferSize: 1, refCount: true }));
    const replaceableWriteWindow = createReplaceableWriteWindow();
    const restarts = { base: new BehaviorSubject(0), deletions: new BehaviorSubject(0) };
    /** Whoever writes has to know all that relays hold: two states may be of the same second. */
    const needsAllStates$ = new BehaviorSubject(false);
    let leavesOutStates = false;

    /** While the window is held, a subscription that restarts would take away what the write relies on. */
    const whenReleased = <T>(inputs$: Observable<T>): Observable<T> =>
      combineLatest([inputs$, replaceableWriteWindow.changes$]).pipe(
        filter(() => !replaceableWriteWindow.isHeld()),
        map(([inputs]) => inputs),
      );
    const people$ = whenReleased(repository$.pipe(map(peopleOf))).pipe(
      distinctUntilChanged(samePeople),
      shareReplay({ bufferSize: 1, refCount: true }),
    );
    const candidates$ = whenReleased(
      repository$.pipe(switchMap((repo) => watchCandidates(identifier, repo))),
    ).pipe(
      debounceTime(CANDIDATES_REST_MS),
      startWith<readonly string[]>([]),
      distinctUntilChanged(sameStringList),
    );

    const relayStates$ = new BehaviorSubject<ReadonlyMap<string, readonly NostrEvent[]>>(new Map());
    /** The event store forgets outdated states, yet it matters which relays still serve them. */
    function noteState(state: NostrEvent) {
      if (state.kind !== REPO_STATE_KIND || tagValue(state, "d") !== identifier || !isValidEvent(state))
        return;
      const relays = new Map(relayStates$.value);
      for (const relay of Array.from(getSeenRelays(state) ?? [], normalizeRelayUrl)) {
        const known = relays.get(relay) ?? [];
        const sameAuthor = known.find(({ pubkey }) => pubkey === state.pubkey);
        if (sameAuthor && !isNewerEvent(state, sameAuthor)) continue;
        relays.set(relay, [...known.filter((other) => other !== sameAuthor), state]);
      }
      relayStates$.next(relays);
    }

    /** Gives what the relays have told, for as long as they are followed. That begins when `ready` is done. */
    const follow = (getFilters: () => Filter[], ready = Promise.resolve()): Observable<RelayProgress> =>
      new Observable((subscriber) => {
        const progress = new RelayProgress();
        subscriber.next(progress);
        const relays = getFilters().length > 0 ? relays$ : [];
        const answers$ = resilientSubscription(relayPool, relays, getFilters, {
          reconnect: false, // one may have been signed long before it reached the relay
          retryCount: Number.POSITIVE_INFINITY,
          progress,
        });
        subscriber.add(
          from(ready)
            .pipe(switchMap(() => answers$))
            .subscribe((event) => {
              noteState(event);
              eventStore.add(event);
            }),
        );
        subscriber.add(() => progress.end());
      });

    const base$ = combineLatest([people$, needsAllStates$, restarts.base]).pipe(
      switchMap(([{ stateAuthors, announcers }, needsAllStates]) => {
        const filters = filtersForAnnouncements(identifier, announcers);
        if (stateAuthors.length > 0 && needsAllStates)
          filters.push({ kinds: [REPO_STATE_KIND], authors: [...stateAuthors], "#d": [identifier] });
        if (announcers.length > 0) {
          const addresses = announcers.flatMap((author) => [
            repoCoordinate(author, identifier),
            `${REPO_STATE_KIND}:${author}:${identifier}`,
          ]);
          filters.push({ kinds: [DELETION_KIND], authors: [...announcers], "#a": addresses });
        }
        // Code that is on the device can be shown by the state that was last heard of.
        const getFilters = () => {
          if (needsAllStates) return filters;
          const forStates = filtersForOtherStates(identifier, stateAuthors);
          leavesOutStates ||= forStates.some(({ since }) => since !== undefined);
          return [...filters, ...forStates];
        };
        return follow(getFilters, storedStatesShown(identifier, stateAuthors));
      }),
    );
    const deletions$ = combineLatest([people$, candidates$, restarts.deletions]).pipe(
      switchMap(([{ announcers }, ids]) => {
        const isAsked = announcers.length > 0 && ids.length > 0;
        const filters = isAsked ? [{ kinds: [DELETION_KIND], authors: [...announcers], "#e": [...ids] }] : [];
        return follow(() => filters).pipe(map((progress) => ({ progress, ids })));
      }),
    );

    subscriber.add(
      combineLatest([base$, deletions$])
        .pipe(
          map(([replaceableProgress, { progress, ids }]) => ({
            replaceableProgress,
            replaceableDeletionProgress: progress,
            replaceableDeletionCandidateIds: ids,
            replaceableWriteWindow,
            restartReplaceables: (kind: "base" | "deletions") => {
              if (!replaceableWriteWindow.isHeld()) restarts[kind].next(restarts[kind].value + 1);
            },
            readAllStates: () => {
              const isLacking = leavesOutStates && !needsAllStates$.value;
              if (isLacking && !replaceableWriteWindow.isHeld()) needsAllStates$.next(true);
            },
            relayStates$: relayStates$.asObservable(),
          })),
        )
        .subscribe(subscriber),
    );
  });
}
