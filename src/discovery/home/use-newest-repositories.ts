import { use$ } from "applesauce-react/hooks/use-$";
import { concat, ignoreElements, map, merge, type Observable, switchMap, tap, timer } from "rxjs";
import { gitIndexRelaysSetting } from "@/device/settings";
import type { RepositoryView } from "@/events/authority/repository-view";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";
import { RelayProgress, whenAnswered } from "@/nostr/subscriptions/relay-progress";
import { repositoriesByAuthorModel } from "@/repo/lists/repository-list-models";

const ASKED_FOR = 20;
/** What arrived with the relays' answer takes a moment to be put together. */
const LISTED_WITHIN_MS = 300;
/** "None" should never flash by. */
const EMPTY_AFTER_MS = 4000;

/** Brings the announcements of the git index into the store, and tells how its answer stands. */
function readIndex(): Observable<"answered" | "long answered"> {
  const announcements = { kinds: [REPO_ANNOUNCEMENT_KIND], limit: ASKED_FOR };
  const progress = new RelayProgress();
  const storing = resilientSubscription(relayPool, gitIndexRelaysSetting, [announcements], {
    retryCount: Number.POSITIVE_INFINITY,
    progress,
  }).pipe(
    tap((event) => eventStore.add(event)),
    ignoreElements(),
  );
  const answers = concat(
    timer(LISTED_WITHIN_MS).pipe(map(() => "answered" as const)),
    timer(EMPTY_AFTER_MS).pipe(map(() => "long answered" as const)),
  );
  return merge(storing, whenAnswered(progress).pipe(switchMap(() => answers)));
}

/**
 * The repositories announced last, of those that a GRASP server hosts. Undefined until there are as many as wanted or
 * the git index has answered, so that what shows first stays in its place.
 */
export function useNewestRepositories(count: number): readonly RepositoryView[] | undefined {
  const index = use$(readIndex, []);
  const known = use$(() => eventStore.model(repositoriesByAuthorModel, undefined, false), []);
  const newest = known?.filter(({ graspCloneUrls }) => graspCloneUrls.length > 0).slice(0, count) ?? [];
  const isReady = newest.length === count || index === "long answered" || (newest.length > 0 && index);
  return isReady ? newest : undefined;
}
