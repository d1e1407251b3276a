import type { IEventStore, Model } from "applesauce-core/event-store";
import type { NostrEvent } from "nostr-tools/pure";
import { distinctUntilChanged, Observable, of, Subject, Subscription, startWith, switchMap } from "rxjs";
import { isDeletedByAuthor } from "@/events/authority/author-deletions";
import { peopleOfRepository } from "@/events/authority/people-of-repository";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { decodeRepoCoordinate, type RepoCoordinate } from "@/events/coordinates";
import { calmly } from "@/lib/calmly";
import { workInTurn } from "@/lib/hand-back-thread";
import { relaysOfPrivateRepository } from "@/nostr/where-to-ask";
import { synchronous } from "../synchronous-store";
import { deletionsBy } from "./deletions-by-author";
import { watchAnnouncement } from "./stored-announcements";

interface Person {
  current?: NostrEvent | undefined;
  /** Shows that there was an announcement once it has been deleted. */
  lastSeen?: NostrEvent;
}

function sameEvents(a: readonly NostrEvent[], b: readonly NostrEvent[]): boolean {
  return a.length === b.length && a.every((event, i) => event === b[i]);
}

/** Announcements arrive in bursts, and putting a repository together takes a while where many belong to it. */
const CHANGES_GATHERED_MS = 50;

/**
 * The repository that somebody's copy belongs to, kept current with the announcements of everybody who has to do with
 * it. With the deletions known to the device it also tells at once that there is none yet, and that it was deleted.
 */
export function RepositoryModel(
  pubkey: string,
  identifier: string,
  deletionEvidence?: Observable<readonly NostrEvent[]>,
): Model<RepositoryView | undefined> {
  return (store) =>
    new Observable<RepositoryView | undefined>((subscriber) => {
      const people = new Map<string, Person>();
      const announcements = new Subscription();
      const changed$ = new Subject<void>();
      let evidence: readonly NostrEvent[] | undefined;
      let deletions: readonly NostrEvent[] = [];

      function follow(author: string) {
        if (people.has(author)) return;
        const person: Person = {};
        people.set(author, person);
        let isAsked = false;
        const relays = relaysOfPrivateRepository(pubkey, identifier);
        announcements.add(
          watchAnnouncement(synchronous(store), author, identifier, relays).subscribe((announcement) => {
            person.current = announcement;
            if (announcement) person.lastSeen = announcement;
            if (isAsked) changed$.next();
          }),
        );
        isAsked = true;
      }

      /** One announcement may bring in others that are known already, and these again others. */
      function followWhoMatters() {
        let before: number;
        do {
          before = people.size;
          for (const person of peopleOfRepository(pubkey, (author) => people.get(author)?.current))
            follow(person);
        } while (people.size > before);
      }

      function tell() {
        if (subscriber.closed) return;
        followWhoMatters();
        if (evidence) deletions = deletionsBy(people.keys(), evidence);
        const known = [...people.values()].flatMap(({ current, lastSeen }) => {
          if (current) return current;
          return lastSeen && isDeletedByAuthor(lastSeen, deletions) ? lastSeen : [];
        });
        const hasAnnouncement = [...people.values()].some(({ lastSeen }) => lastSeen);
        if (!evidence && !hasAnnouncement) return;
        subscriber.next(resolveRepositoryView([...known, ...deletions], pubkey, identifier));
      }

      announcements.add(
        deletionEvidence?.subscribe((newest) => {
          const isFirst = !evidence;
          evidence = newest;
          if (isFirst || !sameEvents(deletionsBy(people.keys(), newest), deletions)) changed$.next();
        }),
      );
      workInTurn(tell); // a list begins to read hundreds of repositories at once
      announcements.add(changed$.pipe(calmly(CHANGES_GATHERED_MS)).subscribe(() => workInTurn(tell)));
      return announcements;
    }).pipe(distinctUntilChanged());
}
RepositoryModel.getKey = (
  pubkey: string,
  identifier: string,
  deletionEvidence?: Observable<readonly NostrEvent[]>,
): string => `${pubkey}:${deletionEvidence ? "with deletions" : ""}:${identifier}`;

/** People name the copies of all maintainers; who names more than these has other things in mind. */
export const MOST_LOOKED_UP = 5;

/** Of the repositories that something names, the first that is known: there it belongs, and links to it lead there. */
export function firstKnownRepository(
  store: IEventStore,
  coordinates: readonly RepoCoordinate[],
  deletionEvidence?: Observable<readonly NostrEvent[]>,
): Observable<RepositoryView | undefined> {
  const [first, ...others] = coordinates.slice(0, MOST_LOOKED_UP);
  const named = decodeRepoCoordinate(first);
  if (!named) return of(undefined);
  return store.model(RepositoryModel, named.pubkey, named.identifier, deletionEvidence).pipe(
    startWith(undefined),
    switchMap((found) => (found ? of(found) : firstKnownRepository(store, others, deletionEvidence))),
    distinctUntilChanged(),
  );
}
