import type { IEventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "nostr-tools/pure";
import { type Observable, of, startWith } from "rxjs";
import type { RepositoryView } from "@/events/authority/repository-view";
import { roleHistoryKey } from "@/events/authority/role-history";
import { decodeRepoCoordinate, type RepoAddress } from "@/events/coordinates";
import { repositoriesOf } from "@/events/items/item-events";
import { coordinatesBelongToRepo } from "@/events/threads/who-may-change-items";
import { RepositoryModel } from "../finding/repository-model";

/** The repository that an item was sent to, before all others that it names. */
export function namedRepository(item: NostrEvent): RepoAddress | undefined {
  return decodeRepoCoordinate(repositoriesOf(item)[0]);
}

/** An item that names no repository at all is for whichever is open. */
function isFor(open: RepositoryView, item: NostrEvent): boolean {
  const named = repositoriesOf(item);
  return named.length === 0 || coordinatesBelongToRepo(named, open);
}

/**
 * The repository whose people judge an item; undefined until it is known. An address can show any item under any
 * repository: the one that is open judges only those that are for it.
 */
export function repositoryOfItem(
  store: IEventStore,
  item: NostrEvent,
  open?: RepositoryView,
  deletionEvidence?: Observable<readonly NostrEvent[]>,
): Observable<RepositoryView | undefined> {
  const named = namedRepository(item);
  if (!named || (open && isFor(open, item))) return of(open);
  return store
    .model(RepositoryModel, named.pubkey, named.identifier, deletionEvidence)
    .pipe(startWith<RepositoryView | undefined>(undefined));
}

/** Whether an item was opened under the address of a repository that has nothing to do with it. */
export function isElsewhere(
  { event, repository }: { event: NostrEvent; repository: RepositoryView | undefined },
  open: RepositoryView,
): boolean {
  // The copy that it names may be that of somebody who has left.
  return !isFor(open, event) && repository?.componentId !== open.componentId;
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
