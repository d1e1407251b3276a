import type { Filter } from "applesauce-core/helpers/filter";
import { useEffect, useMemo, useState } from "react";
import {
  combineLatest,
  concatMap,
  from,
  map,
  type Observable,
  scan,
  startWith,
  switchMap,
  tap,
  timer,
} from "rxjs";
import { MENTION_SEARCH_RELAY } from "@/device/built-in-services";
import { localCacheRequest } from "@/device/local-event-cache";
import { PROFILE_KIND } from "@/events/event-kinds";
import { type Profile, readProfile } from "@/events/profile";
import { lookUpNip05 } from "@/identity/names/use-nip05-identity";
import { usePrefetchNip05Identities } from "@/identity/names/use-prefetch-nip05-identities";
import { useFollows } from "@/identity/people/follow-checks";
import { useProfilesBatch } from "@/identity/people/use-profile";
import { useStanding } from "@/identity/people/use-standing";
import { calmly } from "@/lib/calmly";
import { handBackThread } from "@/lib/hand-back-thread";
import { containsSecretKey } from "@/lib/identifier-patterns";
import { unique } from "@/lib/sets";
import { slicesOf } from "@/lib/slices";
import { isWholeAddress } from "@/links/person-identifier";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientRequest } from "@/nostr/subscriptions/many-relays-subscription";
import { MOST_USERS_SHOWN, normalizeSearchQuery, rankUsers, type UserSearchResult } from "./offered-users";

const TYPING_PAUSE_MS = 300;
const MOST_FOUND = 20;
const MOST_AUTHORS = 256;
const READ_AT_ONCE = 100;

const NOBODY: readonly string[] = [];

/**
 * Searches people by name while it is typed: at once among those whose profiles are at hand, then on a relay. Nearer
 * people come first; without a query there are only those.
 */
export function useUserSearch(
  query: string,
  priorityPubkeys: readonly string[],
): { results: readonly UserSearchResult[]; isSearching: boolean } {
  const { gitFollows, socialFollows } = useFollows();
  const priorityKey = priorityPubkeys.join();
  const near = useMemo(() => {
    const priority = priorityKey === "" ? NOBODY : priorityKey.split(",");
    return {
      priority,
      gitFollows,
      socialFollows,
      all: unique([...priority, ...gitFollows, ...socialFollows]),
    };
  }, [priorityKey, gitFollows, socialFollows]);

  const saved = useSavedProfiles(near.all);
  const arriving = useProfilesBatch(near.all.slice(0, MOST_USERS_SHOWN));
  const { answer, isSearching } = useRemoteSearch(query.trim(), near.all);
  usePrefetchNip05Identities(answer.found);
  const standingOf = useStanding();

  // biome-ignore lint/correctness/useExhaustiveDependencies: profiles are looked up anew as more arrive
  const results = useMemo(() => {
    const others = eventStore.getByFilters({ kinds: [PROFILE_KIND] }).map(({ pubkey }) => pubkey);
    return rankUsers(
      query,
      { ...near, ...answer, others },
      (pubkey) => storedProfile(pubkey) ?? savedProfiles.get(pubkey),
      standingOf,
    );
  }, [query, near, answer, saved, arriving, standingOf]);
  return { results, isSearching };
}

function storedProfile(pubkey: string): Profile | undefined {
  const event = eventStore.getReplaceable(PROFILE_KIND, pubkey);
  return event && readProfile(event);
}

/** What earlier visits left on the device, of everybody who was asked for: read once, since that takes a while. */
const savedProfiles = new Map<string, Profile | undefined>();

/** Gives a number that grows as more of them are read. */
function useSavedProfiles(pubkeys: readonly string[]): number {
  const [read, setRead] = useState(savedProfiles.size);
  useEffect(() => {
    const missing = pubkeys.filter((pubkey) => !savedProfiles.has(pubkey));
    const reading = from(slicesOf(missing, READ_AT_ONCE))
      .pipe(concatMap(readSavedProfiles), calmly(100))
      .subscribe(() => setRead(savedProfiles.size));
    return () => reading.unsubscribe();
  }, [pubkeys]);
  return read;
}

async function readSavedProfiles(pubkeys: string[]): Promise<void> {
  const events = await localCacheRequest([{ kinds: [PROFILE_KIND], authors: pubkeys }]).catch(() => []);
  for (const pubkey of pubkeys) savedProfiles.set(pubkey, undefined);
  for (const event of events) savedProfiles.set(event.pubkey, readProfile(event));
  await handBackThread();
}

interface Answer {
  /** What the search relay found. */
  readonly found: readonly string[];
  /** Whom the address that was typed names. */
  readonly addressee: string | undefined;
}

const NO_ANSWER: Answer = { found: NOBODY, addressee: undefined };

/** Asks the relay, and the domain of an address, once nobody has typed for a moment. */
function useRemoteSearch(query: string, near: readonly string[]): { answer: Answer; isSearching: boolean } {
  const [answer, setAnswer] = useState(NO_ANSWER);
  const [isSearching, setSearching] = useState(false);
  useEffect(() => {
    // Somebody who pastes the wrong key must not tell it to a relay.
    if (query === "" || containsSecretKey(query)) {
      setAnswer(NO_ANSWER);
      setSearching(false);
      return;
    }
    setSearching(true);
    const search = timer(TYPING_PAUSE_MS)
      .pipe(
        tap(() => setAnswer(NO_ANSWER)),
        switchMap(() =>
          combineLatest({
            found: searchRelay(normalizeSearchQuery(query), near).pipe(startWith(NOBODY)),
            addressee: from(findAddressee(query)).pipe(startWith(undefined)),
          }),
        ),
      )
      .subscribe({ next: setAnswer, error: () => setSearching(false), complete: () => setSearching(false) });
    return () => search.unsubscribe();
  }, [query, near]);
  return { answer, isSearching };
}

async function findAddressee(query: string): Promise<string | undefined> {
  if (!isWholeAddress(query)) return undefined;
  const answer = await lookUpNip05(query);
  return answer.status === "found" ? answer.pubkey : undefined;
}

/** The people found so far. Their profiles are in the event store. */
function searchRelay(search: string, near: readonly string[]): Observable<string[]> {
  const about: Filter = { kinds: [PROFILE_KIND], search, limit: MOST_FOUND };
  const filters = slicesOf(near, MOST_AUTHORS).map((authors) => ({ ...about, authors }));
  return resilientRequest(relayPool, [MENTION_SEARCH_RELAY], [...filters, about]).pipe(
    map((event) => eventStore.add(event)?.pubkey),
    scan((found: string[], pubkey) => (pubkey && !found.includes(pubkey) ? [...found, pubkey] : found), []),
    calmly(50),
  );
}
