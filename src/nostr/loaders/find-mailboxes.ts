import type { NostrEvent } from "applesauce-core/helpers/event";
import {
  catchError,
  combineLatest,
  defaultIfEmpty,
  distinctUntilChanged,
  EMPTY,
  endWith,
  filter,
  firstValueFrom,
  from,
  ignoreElements,
  map,
  merge,
  type Observable,
  of,
  startWith,
  switchMap,
  take,
  takeUntil,
  timer,
} from "rxjs";
import { extraRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { RELAY_LIST_KIND } from "@/events/event-kinds";
import { type Mailboxes, readMailboxes } from "@/events/lists/mailboxes";
import { sameStringList, unique } from "@/lib/sets";
import { eventStore } from "../event-store";
import type { Reading } from "../subscriptions/relay-progress";
import { addressLoader } from "./address-loaders";
import { fetchReplaceableIfMissing } from "./stored-replaceable";

/** The relay list as the store holds it, without asking any relay for it. */
function watchRelayList(pubkey: string): Observable<NostrEvent | undefined> {
  return eventStore.timeline({ kinds: [RELAY_LIST_KIND], authors: [pubkey] }).pipe(
    map(() => eventStore.getReplaceable(RELAY_LIST_KIND, pubkey)), // a timeline first repeats what it said last
    distinctUntilChanged(),
  );
}

/** Someone's mailboxes as soon as they are known. They are looked up, and awaited for as long as it takes. */
export function findMailboxes(pubkey: string): Observable<Mailboxes> {
  const known = watchRelayList(pubkey).pipe(filter((relayList) => relayList !== undefined));
  const request = addressLoader({ kind: RELAY_LIST_KIND, pubkey }).pipe(ignoreElements());
  return merge(known, request).pipe(take(1), map(readMailboxes));
}

/** Browsers open some 250 sockets in all. Anybody can list thousands of relays, and bring any number of people into a team. */
const MOST_OUTBOXES = 30;

/**
 * Where to ask for what these people published: their own relays, as their lists become known, and the fallback relays for
 * whoever names none. Of many people, only the first relays of each.
 */
export function watchOutboxes(
  people: readonly string[],
  mostOfEach = MOST_OUTBOXES,
): Observable<readonly string[]> {
  const room = Math.max(1, Math.min(mostOfEach, Math.floor(MOST_OUTBOXES / people.length)));
  const relayLists = people.map((pubkey) => {
    const request = addressLoader({ kind: RELAY_LIST_KIND, pubkey }).pipe(catchError(() => EMPTY));
    // What the device knows comes first: the fallback relays need not be asked then.
    const known = from(fetchReplaceableIfMissing(RELAY_LIST_KIND, pubkey)).pipe(
      switchMap(() => watchRelayList(pubkey)),
    );
    return merge(known, request.pipe(ignoreElements()));
  });
  return combineLatest([extraRelaysSetting, ...relayLists]).pipe(
    map(([fallbacks, ...lists]) => {
      const outboxesIn = (relayList: NostrEvent | undefined) =>
        relayList ? readMailboxes(relayList).outboxes.slice(0, room) : [];
      return unique(lists.map(outboxesIn).flatMap((urls) => (urls.length > 0 ? urls : fallbacks)));
    }),
    startWith([]),
    distinctUntilChanged(sameStringList),
  );
}

/** Whether everybody's relay list was looked for. */
export function mailboxesAreSearched(people: readonly string[]): Observable<boolean> {
  const searches = people.map((pubkey) =>
    addressLoader({ kind: RELAY_LIST_KIND, pubkey }).pipe(
      ignoreElements(),
      catchError(() => EMPTY),
      startWith(false),
      endWith(true),
    ),
  );
  return combineLatest([of(true), ...searches]).pipe(
    map((ended) => ended.every(Boolean)),
    distinctUntilChanged(),
  );
}

/** People list relays that are long gone, and pages have something to say before those are given up. */
const LONGEST_HOLD_UP_MS = 1500;

/**
 * The reading of a repository's own relays, which alone tell whether anything was left unread. What its people published is
 * also where they publish, and only there when the repository has moved: that there is nothing is said a moment later.
 */
export function alsoWherePublished(
  here$: Observable<Reading>,
  elsewhere$: Observable<Reading>,
  people: readonly string[],
): Observable<Reading> {
  const isAnswered$ = combineLatest([elsewhere$, mailboxesAreSearched(people)]).pipe(
    filter(([elsewhere, areSearched]) => areSearched && elsewhere !== "loading"),
  );
  const isOver$ = merge(isAnswered$, timer(LONGEST_HOLD_UP_MS)).pipe(
    map(() => true),
    startWith(false),
  );
  return combineLatest([here$, isOver$]).pipe(
    map(([here, isOver]) => (isOver ? here : "loading")),
    distinctUntilChanged(),
  );
}

/** People move while a page stays open: a newer list, if relays have one, comes into the store. */
export function lookForNewerMailboxes(pubkey: string): void {
  const relays = [...lookupRelaysSetting.value];
  addressLoader({ kind: RELAY_LIST_KIND, pubkey, relays, cache: false }).subscribe();
}

/** People list many relays; what is published goes to the first of them only, which reach whoever follows the list. */
export const MAILBOX_RELAYS_PER_GROUP = 5;

const MAILBOX_WAIT_MS = 3000;

/** The same with a time limit; nothing when no relay list was found by then. */
export function waitForMailboxes(pubkey: string): Promise<Mailboxes | undefined> {
  return firstValueFrom(
    findMailboxes(pubkey).pipe(takeUntil(timer(MAILBOX_WAIT_MS)), defaultIfEmpty(undefined)),
  );
}

/** The relays that somebody's list names for what they publish, sorted; none while the store holds no list of theirs. */
export function watchListedOutboxes(pubkey: string): Observable<string[]> {
  return watchRelayList(pubkey).pipe(
    map((relayList) => (relayList ? readMailboxes(relayList).outboxes.sort() : [])),
  );
}

/** The relays a person publishes to, as far as their relay list is known. */
export function outboxRelaysOf(pubkey: string): string[] {
  const relayList = eventStore.getReplaceable(RELAY_LIST_KIND, pubkey);
  return relayList ? readMailboxes(relayList).outboxes : [];
}
