import type { NostrEvent } from "applesauce-core/helpers/event";
import {
  type RepositoryTexts,
  speakingAnnouncement,
  textsOf,
} from "@/events/authority/speaking-announcement";
import { REPO_ANNOUNCEMENT_KIND, REPO_STATE_KIND } from "@/events/event-kinds";
import {
  getRepoCloneUrls,
  getRepoRelays,
  isRepositoryAnnouncementEvent,
} from "@/events/repository/announcement";
import { isRepositoryStateEvent } from "@/events/repository/state-event";
import { newestEventOf } from "@/lib/newest-first";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { sameStringSet } from "@/lib/sets";
import { eventStore } from "../event-store";

/**
 * The version that a rewrite replaces: of an announcement the person's own; of the state the newest among all
 * maintainers.
 */
export function currentReplaceableEvent(
  kind: number,
  pubkey: string,
  identifier: string,
  maintainers: readonly string[],
): NostrEvent | undefined {
  if (kind === REPO_ANNOUNCEMENT_KIND) {
    const announcement = eventStore.getReplaceable(kind, pubkey, identifier);
    return announcement && isRepositoryAnnouncementEvent(announcement) ? announcement : undefined;
  }
  return newestEventOf(findRepositoryStates(identifier, maintainers));
}

/** The latest state of each maintainer. */
export function findRepositoryStates(identifier: string, maintainers: readonly string[]): NostrEvent[] {
  const filter = { kinds: [REPO_STATE_KIND], authors: [...maintainers], "#d": [identifier] };
  return [...eventStore.getByFilters(filter)].filter(isRepositoryStateEvent);
}

/** What the maintainers of a repository say of it, as far as the event store knows. */
export function currentRepositoryTexts(
  identifier: string,
  maintainers: readonly string[],
): RepositoryTexts | undefined {
  const speaking = speakingAnnouncement(
    maintainers.flatMap(
      (pubkey) => eventStore.getReplaceable(REPO_ANNOUNCEMENT_KIND, pubkey, identifier) ?? [],
    ),
  );
  return speaking && textsOf(speaking);
}

/** The stored announcement when it names exactly these clone addresses and relays. */
export function storedAnnouncementMatching(
  pubkey: string,
  identifier: string,
  cloneUrls: readonly string[],
  relays: readonly string[],
): NostrEvent | undefined {
  const announcement = eventStore.getReplaceable(REPO_ANNOUNCEMENT_KIND, pubkey, identifier);
  return announcement &&
    sameStringSet(getRepoCloneUrls(announcement), cloneUrls) &&
    sameStringSet(normalizeRelayUrlList(getRepoRelays(announcement)), normalizeRelayUrlList(relays))
    ? announcement
    : undefined;
}
