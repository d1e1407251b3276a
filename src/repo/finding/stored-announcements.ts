import type { IEventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "nostr-tools/pure";
import { from, Observable } from "rxjs";
import { peopleOfRepository } from "@/events/authority/people-of-repository";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveRepositoryView } from "@/events/authority/resolve-repository";
import { announcementCoordinate, repoCoordinate } from "@/events/coordinates";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";

type Reader = () => void;

/**
 * Who reads which announcement of a store. Lists hold thousands of repositories, and if each reader looked at every
 * event that arrives, as the store's own ones do, each event would take milliseconds.
 */
const readersOf = new WeakMap<IEventStore, Map<string, Set<Reader>>>();

function getReaders(store: IEventStore): Map<string, Set<Reader>> {
  const known = readersOf.get(store);
  if (known) return known;
  const readers = new Map<string, Set<Reader>>();
  readersOf.set(store, readers);
  const tell = (event: NostrEvent) => {
    if (event.kind !== REPO_ANNOUNCEMENT_KIND) return;
    const address = announcementCoordinate(event);
    for (const read of [...(readers.get(address) ?? [])]) read();
  };
  store.insert$.subscribe(tell);
  store.remove$.subscribe(tell);
  return readers;
}

/**
 * Somebody's announcement of a repository, now and with each change. One that is missing gets looked for, on these
 * relays alone when there is a list of them.
 */
export function watchAnnouncement(
  store: IEventStore,
  pubkey: string,
  identifier: string,
  relays?: readonly string[],
): Observable<NostrEvent | undefined> {
  return new Observable((subscriber) => {
    const readers = getReaders(store);
    const address = repoCoordinate(pubkey, identifier);
    const get = () => store.getReplaceable(REPO_ANNOUNCEMENT_KIND, pubkey, identifier);
    let current = get();
    const read = () => {
      const latest = get();
      if (latest === current) return;
      current = latest;
      subscriber.next(latest);
    };
    const sameAddress = readers.get(address) ?? new Set();
    readers.set(address, sameAddress.add(read));
    subscriber.add(() => {
      sameAddress.delete(read);
      if (sameAddress.size === 0) readers.delete(address);
    });
    subscriber.next(current);
    if (current || !store.eventLoader || relays?.length === 0) return;
    const missing = {
      kind: REPO_ANNOUNCEMENT_KIND,
      pubkey,
      identifier,
      ...(relays && { relays: [...relays] }),
    };
    subscriber.add(from(store.eventLoader(missing)).subscribe());
  });
}

/** Everybody who matters for a repository, as far as the announcements in the store tell. Asks no relay. */
export function storedPeople(store: IEventStore, pubkey: string, identifier: string): ReadonlySet<string> {
  return peopleOfRepository(pubkey, (author) =>
    store.getReplaceable(REPO_ANNOUNCEMENT_KIND, author, identifier),
  );
}

/** The repository that somebody's copy belongs to, as far as their announcements in the store tell. */
export function storedRepository(
  store: IEventStore,
  pubkey: string,
  identifier: string,
): RepositoryView | undefined {
  const announcements = [...storedPeople(store, pubkey, identifier)].flatMap(
    (author) => store.getReplaceable(REPO_ANNOUNCEMENT_KIND, author, identifier) ?? [],
  );
  return resolveRepositoryView(announcements, pubkey, identifier);
}
