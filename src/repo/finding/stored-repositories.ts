import type { IEventStore } from "applesauce-core/event-store";
import { debounceTime, filter, from, merge, type Observable, startWith, switchMap } from "rxjs";
import type { RepositoryView } from "@/events/authority/repository-view";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { tagValue } from "@/events/tag-values";
import { workInSlices } from "@/lib/hand-back-thread";
import { storedRepository } from "./stored-announcements";

const ANNOUNCEMENTS_REST_MS = 150;

/**
 * The repositories that these people have a copy of, as far as the store holds it, and again when announcements have
 * arrived. For looking through thousands of repositories: it asks no relay, and follows none of them by itself.
 */
export function watchStoredRepositories(
  store: IEventStore,
  people: readonly string[],
): Observable<RepositoryView[]> {
  return merge(store.insert$, store.remove$).pipe(
    filter((event) => event.kind === REPO_ANNOUNCEMENT_KIND),
    debounceTime(ANNOUNCEMENTS_REST_MS),
    startWith(undefined),
    switchMap(() => from(workInSlices(findRepositories(store, people)))),
  );
}

function* findRepositories(store: IEventStore, people: readonly string[]): Generator<void, RepositoryView[]> {
  const found = new Map<string, RepositoryView>();
  if (people.length === 0) return [];
  for (const copy of store.getByFilters({ kinds: [REPO_ANNOUNCEMENT_KIND], authors: [...people] })) {
    const identifier = tagValue(copy, "d");
    if (!identifier) continue;
    const repository = storedRepository(store, copy.pubkey, identifier);
    if (repository && !found.has(repository.componentId)) found.set(repository.componentId, repository);
    yield;
  }
  return [...found.values()];
}
