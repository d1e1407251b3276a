import { Observable, Subject } from "rxjs";
import { isPrivateEvent } from "@/device/private-repository-registry";
import { certainLead } from "@/events/authority/lead-maintainer";
import type { RepositoryView } from "@/events/authority/repository-view";
import { resolveCopyOf } from "@/events/authority/resolve-repository";
import { decodeRepoCoordinate, type RepoCoordinate } from "@/events/coordinates";
import { eventStore } from "@/nostr/event-store";
import {
  newestFirst,
  type WatchedRepositories,
  watchRepositories,
} from "@/repo/lists/repository-list-models";
import type { KnownAnnouncements } from "./known-events";
import type { RepositoryMatches } from "./matching-repositories";

export interface WantedRepositories {
  /** What was typed. */
  readonly subject: string;
  /** Who may be meant by it. */
  readonly people: ReadonlySet<string>;
  readonly matches: RepositoryMatches;
  readonly announcements: KnownAnnouncements;
  readonly count: number;
  /** As they are matched, or else the most recently updated first. */
  readonly inGivenOrder: boolean;
}

interface ShownRepositories {
  /** What these answer, which may be older than what is wanted now. */
  readonly wanted: WantedRepositories;
  readonly repositories: readonly RepositoryView[];
  readonly hasMore: boolean;
}

/** Several people announce the same repository, so that a few announcements more are needed than repositories. */
const MORE_THAN_SHOWN = 10;

/**
 * Puts together as many of the matching repositories as are wanted. Thousands may match, and only those that show cost
 * anything.
 */
export function showRepositories(wanted$: Observable<WantedRepositories>): Observable<ShownRepositories> {
  return new Observable((subscriber) => {
    const coordinates$ = new Subject<readonly RepoCoordinate[]>();
    let wanted: WantedRepositories | undefined;
    let taken = 0;

    function take(count: number) {
      if (!wanted) return;
      const { matches, announcements } = wanted;
      taken = Math.min(count, matches.coordinates.length);
      coordinates$.next(
        matches.coordinates.slice(0, taken).filter((each) => bringIntoStore(announcements, each)),
      );
    }

    function show({ isComplete, views }: WatchedRepositories) {
      if (!wanted || !isComplete) return;
      const found = distinctRepositories(wanted, views);
      const isAll = taken === wanted.matches.coordinates.length;
      if (found.length < wanted.count && !isAll) {
        take(2 * taken);
        return;
      }
      const repositories = wanted.inGivenOrder ? found : found.sort(newestFirst);
      subscriber.next({
        wanted,
        repositories: repositories.slice(0, wanted.count),
        hasMore: !isAll || repositories.length > wanted.count,
      });
    }

    subscriber.add(watchRepositories(eventStore, coordinates$, false).subscribe(show));
    subscriber.add(
      wanted$.subscribe((next) => {
        wanted = next;
        take(next.count + MORE_THAN_SHOWN);
      }),
    );
  });
}

/** False for what has been deleted meanwhile, or taken out because whoever may see it has signed out. */
function bringIntoStore(announcements: KnownAnnouncements, coordinate: RepoCoordinate): boolean {
  const event = announcements.get(coordinate);
  if (event === undefined) return false;
  return eventStore.hasEvent(event.id) || (!isPrivateEvent(event) && eventStore.add(event) !== null);
}

/** Links to a repository name its lead, and not whoever announced it last. */
function asItsLead(view: RepositoryView): RepositoryView {
  const lead = certainLead(view.leadResolution);
  return (lead !== undefined && lead !== view.selectedMaintainer && resolveCopyOf(view, lead)) || view;
}

function distinctRepositories(
  { matches }: WantedRepositories,
  views: WatchedRepositories["views"],
): RepositoryView[] {
  const repositories = new Map<string, RepositoryView>();
  for (const [coordinate, view] of views) {
    // Anybody can announce a copy of a repository: it is theirs only when its people confirm that.
    const isTheirs = view.confirmedMembers.includes(decodeRepoCoordinate(coordinate)?.pubkey ?? "");
    if ((isTheirs || !matches.byAuthor.has(coordinate)) && !repositories.has(view.componentId))
      repositories.set(view.componentId, asItsLead(view));
  }
  return [...repositories.values()];
}
