import type { IEventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "nostr-tools/pure";
import { combineLatest, distinctUntilChanged, map, type Observable, of, switchMap } from "rxjs";
import { isPrivateEvent } from "@/device/private-repository-registry";
import { coordinatesBelongToRepo } from "@/events/authority/repository-coordinates";
import type { RepositoryView } from "@/events/authority/repository-view";
import { roleHistoryKey } from "@/events/authority/role-history";
import { decodeRepoCoordinate } from "@/events/coordinates";
import { repositoriesOf } from "@/events/items/item-events";
import { sameStringList } from "@/lib/sets";
import { privateRelaysOf } from "@/nostr/where-to-ask";
import { firstKnownRepository, MOST_LOOKED_UP } from "../finding/repository-model";
import { watchAnnouncement } from "../finding/stored-announcements";

/** An item that names no repository at all is for whichever is open. */
function isFor(open: RepositoryView, item: NostrEvent): boolean {
  const named = repositoriesOf(item);
  return named.length === 0 || coordinatesBelongToRepo(named, open);
}

/**
 * The repository whose people judge an item; undefined until it is known. An address can show any item under any
 * repository: the one that is open judges only those that are for it. Away from that, an item belongs to the first that
 * is known of those it names, which is also where links to it lead.
 */
export function repositoryOfItem(
  store: IEventStore,
  item: NostrEvent,
  open?: RepositoryView,
  deletionEvidence?: Observable<readonly NostrEvent[]>,
): Observable<RepositoryView | undefined> {
  if (open && isFor(open, item)) return of(open);
  const named = repositoriesOf(item);
  const senders = privateRelaysOf(item);
  if (!senders || named.length === 0) return firstKnownRepository(store, named, deletionEvidence);
  // No other relay may be asked for the repository of a private item, which may not be known for private yet.
  const announcements = named.slice(0, MOST_LOOKED_UP).map((coordinate) => {
    const { pubkey = "", identifier = "" } = decodeRepoCoordinate(coordinate) ?? {};
    return watchAnnouncement(store, pubkey, identifier, senders);
  });
  return combineLatest(announcements).pipe(
    map((found) => named.filter((_, place) => found[place])),
    distinctUntilChanged((before, now) => sameStringList(before, now)),
    switchMap((known) => firstKnownRepository(store, known, deletionEvidence)),
  );
}

/** Whether an item was opened under the address of a repository that has nothing to do with it. */
export function isElsewhere(
  { event, repository }: { event: NostrEvent; repository: RepositoryView | undefined },
  open: RepositoryView,
): boolean {
  // The copy that it names may be that of somebody who has left.
  return !isFor(open, event) && repository?.componentId !== open.componentId;
}

/** Its page would ask the servers of the repository that is open for the commits and files that it speaks of. */
export function isPrivateElsewhere(item: NostrEvent, open: RepositoryView): boolean {
  return isPrivateEvent(item) && !open.isPrivate && !isFor(open, item);
}

/** The same for repositories that judge items alike. */
export function judgingKey({
  selectedCoordinate,
  confirmedMembers,
  isPrivate,
  roleHistory,
}: RepositoryView): string {
  return JSON.stringify([selectedCoordinate, confirmedMembers, isPrivate, roleHistoryKey(roleHistory)]);
}
