import { getOrComputeCachedValue } from "applesauce-core/helpers/cache";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { listedTagValues, tagValue } from "@/events/tag-values";
import { readableName } from "@/lib/readable-name";
import { normalizeRelayUrlList } from "@/lib/relay-url";

// The event store hands out one object per event id, so what is read once is kept on it for every page.
const NameSymbol = Symbol.for("repo-ev-name");
const DescriptionSymbol = Symbol.for("repo-ev-description");
const CloneUrlsSymbol = Symbol.for("repo-ev-clone-urls");
const WebUrlsSymbol = Symbol.for("repo-ev-web-urls");
const RelaysSymbol = Symbol.for("repo-ev-relays");
const PrivateSymbol = Symbol.for("repo-ev-is-private");
const BuzzSymbol = Symbol.for("repo-ev-is-buzz");

export function isRepositoryAnnouncementEvent(event: NostrEvent): boolean {
  return event.kind === REPO_ANNOUNCEMENT_KIND && Boolean(tagValue(event, "d"));
}

export function getRepoName(announcement: NostrEvent): string {
  return getOrComputeCachedValue(
    announcement,
    NameSymbol,
    () =>
      readableName(tagValue(announcement, "name") ?? "") || readableName(tagValue(announcement, "d") ?? ""),
  );
}

export function getRepoDescription(announcement: NostrEvent): string {
  return getOrComputeCachedValue(
    announcement,
    DescriptionSymbol,
    () => tagValue(announcement, "description") ?? announcement.content,
  );
}

export function getRepoCloneUrls(announcement: NostrEvent): string[] {
  return getOrComputeCachedValue(announcement, CloneUrlsSymbol, () => listedTagValues(announcement, "clone"));
}

export function getRepoWebUrls(announcement: NostrEvent): string[] {
  return getOrComputeCachedValue(announcement, WebUrlsSymbol, () => listedTagValues(announcement, "web"));
}

export function getRepoRelays(announcement: NostrEvent): string[] {
  return getOrComputeCachedValue(announcement, RelaysSymbol, () =>
    normalizeRelayUrlList(listedTagValues(announcement, "relays")),
  );
}

export function marksAsPrivate(tag: readonly string[]): boolean {
  return tag.length === 2 && tag[0] === "private" && tag[1] === "true";
}

/** Whether the repository lives in a channel of a Buzz service, which are always private. */
export function isBuzzRepoAnnouncement(announcement: NostrEvent): boolean {
  return getOrComputeCachedValue(announcement, BuzzSymbol, () =>
    announcement.tags.some((tag) => tag[0] === "buzz-channel"),
  );
}

export function isPrivateRepoAnnouncement(announcement: NostrEvent): boolean {
  return getOrComputeCachedValue(
    announcement,
    PrivateSymbol,
    () => isBuzzRepoAnnouncement(announcement) || announcement.tags.some(marksAsPrivate),
  );
}
