import { map, Observable, Subject, startWith } from "rxjs";
import { SEARCH_RELAYS } from "@/device/built-in-services";
import { PROFILE_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { readProfile } from "@/events/profile";
import { admitPrivateRelayEvent } from "@/git/access/private-relay-session";
import { askForAddress } from "@/identity/names/confirmed-address";
import { dnsIdentityLoader } from "@/identity/names/nip05-loader";
import { calmly } from "@/lib/calmly";
import { without } from "@/lib/sets";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientRequest } from "@/nostr/subscriptions/many-relays-subscription";
import { type ProgressByRelay, RelayProgress, whenAnswered } from "@/nostr/subscriptions/relay-progress";
import { CHANGES_GATHERED_MS } from "./announcement-pages";
import { type ProfileCandidate, rankProfileMatches } from "./search-matching";

/** Whose repositories belong to the answer. */
export type PeopleSought =
  /** The query names one person by their key. */
  | { readonly type: "one"; readonly pubkey: string }
  /** It is a name that is still being looked up. */
  | { readonly type: "awaited" }
  /** It is a name that stands for nobody. */
  | { readonly type: "nobody" }
  | { readonly type: "by name" };

export interface PeopleSearchInput {
  readonly query: string;
  readonly sought: PeopleSought;
  /** Those whom this device knows by such a name. */
  readonly known: readonly ProfileCandidate[];
  readonly gitAuthors: ReadonlySet<string>;
  readonly contacts: ReadonlySet<string>;
  /** Where their repositories are announced. */
  readonly relays: readonly string[];
  readonly privateRelays: readonly string[];
}

interface FoundPeople {
  /** Those that search for people. */
  readonly relays: ProgressByRelay;
  readonly people: ReadonlySet<string>;
  /** Nobody has to be waited for: repositories of somebody have come, or there is nobody. */
  readonly isDone: boolean;
}

const MOST_PROFILES = 50;
const RANKED_AFTER_MS = 200;
/** Also the number of people whose repositories are asked for at a time. */
const MOST_ANNOUNCEMENTS = 200;

/** Finds people on relays, and brings their repositories into the event store. */
export function searchPeople(input: PeopleSearchInput): Observable<FoundPeople> {
  return new Observable((subscriber) => {
    const { query, sought, privateRelays } = input;
    const people = new Set<string>();
    const progress = new RelayProgress();
    const changed$ = new Subject<void>();
    let isDone = sought.type === "nobody";

    function finish() {
      isDone = true;
      changed$.next();
    }

    function include(pubkeys: readonly string[]) {
      const joining = pubkeys.filter((pubkey) => !people.has(pubkey));
      if (joining.length === 0) return;
      for (const pubkey of joining) people.add(pubkey);
      changed$.next();
      const authors = joining.slice(0, MOST_ANNOUNCEMENTS);
      const theirs = { kinds: [REPO_ANNOUNCEMENT_KIND], authors, limit: MOST_ANNOUNCEMENTS };
      const announcements = new RelayProgress();
      subscriber.add(whenAnswered(announcements, 0).subscribe(finish));
      subscriber.add(
        resilientRequest(relayPool, input.relays, [theirs], { progress: announcements }).subscribe(
          (event) => {
            if (admitPrivateRelayEvent(event, privateRelays)) eventStore.add(event);
          },
        ),
      );
    }

    function searchByName() {
      const found = new Set<string>();
      let ranking: ReturnType<typeof setTimeout> | undefined;
      const rank = () => {
        clearTimeout(ranking);
        const { gitAuthors, contacts } = input;
        const candidates = [...input.known, ...profilesOf(found)];
        include(rankProfileMatches(candidates, query, gitAuthors, contacts).map(({ pubkey }) => pubkey));
        if (progress.reading !== "loading" && people.size === 0) finish();
      };
      subscriber.add(() => clearTimeout(ranking));
      rank();
      subscriber.add(
        progress.changes$.subscribe(() => {
          changed$.next();
          clearTimeout(ranking);
          if (progress.reading === "loading") ranking = setTimeout(rank, RANKED_AFTER_MS);
          else rank();
        }),
      );
      subscriber.add(
        resilientRequest(
          relayPool,
          SEARCH_RELAYS,
          [{ kinds: [PROFILE_KIND], search: query, limit: MOST_PROFILES }],
          { retryCount: Number.POSITIVE_INFINITY, progress },
        ).subscribe((event) => {
          if (!eventStore.add(event)) return;
          found.add(event.pubkey);
          const profile = readProfile(event);
          // They are found by it once its domain names them.
          if (profile?.nip05?.toLowerCase().includes(query.toLowerCase())) askForAddress(profile);
        }),
      );
      subscriber.add(dnsIdentityLoader.answered$.pipe(calmly(RANKED_AFTER_MS)).subscribe(rank));
    }

    subscriber.add(
      changed$
        .pipe(
          startWith(undefined),
          calmly(CHANGES_GATHERED_MS),
          map(() => ({ relays: new Map(progress.relays), people: new Set(people), isDone })),
        )
        .subscribe(subscriber),
    );
    if (sought.type === "one") {
      const publicRelays = without(input.relays, privateRelays);
      subscriber.add(fetchProfile(sought.pubkey, publicRelays));
      include([sought.pubkey]);
    } else if (sought.type === "by name") searchByName();
  });
}

function fetchProfile(pubkey: string, relays: readonly string[]) {
  return resilientRequest(
    relayPool,
    [...SEARCH_RELAYS, ...relays],
    [{ kinds: [PROFILE_KIND], authors: [pubkey], limit: 1 }],
  ).subscribe((event) => eventStore.add(event));
}

function profilesOf(pubkeys: Iterable<string>): ProfileCandidate[] {
  return Array.from(pubkeys).flatMap((pubkey) => {
    const event = eventStore.getReplaceable(PROFILE_KIND, pubkey);
    const profile = event && readProfile(event);
    return profile ? { pubkey, profile, createdAt: event.created_at } : [];
  });
}
