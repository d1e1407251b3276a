import type { IEventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "nostr-tools/pure";
import { type Observable, of, startWith } from "rxjs";
import type { RepositoryView } from "@/events/authority/repository-view";
import { roleHistoryKey } from "@/events/authority/role-history";
import { decodeRepoCoordinate, type RepoAddress } from "@/events/coordinates";
import { repositoryCoordinatesOf } from "@/events/items/item-readers";
import { coordinatesBelongToRepo } from "@/events/threads/who-may-change-items";
import { RepositoryModel } from "../finding/repository-model";

/** The repository that an item was sent to, before all others that it names. */
export function namedRepository(item: NostrEvent): RepoAddress | undefined {
  return decodeRepoCoordinate(repositoryCoordinatesOf(item)[0]);
}

/**
 * The repository whose people judge an item; undefined until it is known. An address can show any item under any
 * repository: the one that is open judges those that name a copy of it, or none at all.
 */
export function repositoryOfItem(
  store: IEventStore,
  item: NostrEvent,
  open?: RepositoryView,
  deletionEvidence?: Observable<readonly NostrEvent[]>,
): Observable<RepositoryView | undefined> {
  const named = namedRepository(item);
  if (!named || (open && coordinatesBelongToRepo(repositoryCoordinatesOf(item), open))) return of(open);
  return store
    .model(RepositoryModel, named.pubkey, named.identifier, deletionEvidence)
    .pipe(startWith<RepositoryView | undefined>(undefined));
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
