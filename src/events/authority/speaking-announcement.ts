import type { NostrEvent } from "nostr-tools/pure";
import { getRepoDescription, getRepoName, getRepoWebUrls } from "@/events/repository/announcement";
import { tagValue, tagValues } from "@/events/tag-values";
import { isDatedAhead, newestEventOf, replacementTime, unixNow } from "@/lib/newest-first";
import type { MaintainerGraph } from "./maintainer-graph";

/** What is said of a repository as a whole. All else in an announcement is about its author's own copy. */
export interface RepositoryTexts {
  readonly name: string;
  readonly description: string;
  readonly webUrls: readonly string[];
  readonly labels: readonly string[];
}

/** Moderators lend their servers, but don't speak for the repository. */
export function announcementsOfMaintainers({
  confirmedAnnouncements,
  confirmedModerators,
}: Pick<MaintainerGraph, "confirmedAnnouncements" | "confirmedModerators">): readonly NostrEvent[] {
  return confirmedAnnouncements.filter(({ pubkey }) => !confirmedModerators.includes(pubkey));
}

/** Of the announcements of a repository's maintainers the one whose texts count. */
export function speakingAnnouncement(ofMaintainers: readonly NostrEvent[]): NostrEvent | undefined {
  const now = ofMaintainers.filter((event) => !isDatedAhead(event));
  return newestEventOf(now) ?? newestEventOf(ofMaintainers);
}

export function textsOf(announcement: NostrEvent): RepositoryTexts {
  return {
    name: getRepoName(announcement) || (tagValue(announcement, "d") ?? ""),
    description: getRepoDescription(announcement),
    webUrls: getRepoWebUrls(announcement),
    labels: tagValues(announcement, "t"),
  };
}

/**
 * What is said of the repository once this maintainer has left, whose announcement doesn't speak for it then; or once an
 * earlier version of it stands in its place.
 */
export function textsWithout(
  pubkey: string,
  repo: Parameters<typeof announcementsOfMaintainers>[0],
  earlier: readonly NostrEvent[] = [],
): RepositoryTexts | undefined {
  const others = announcementsOfMaintainers(repo).filter((announcement) => announcement.pubkey !== pubkey);
  const speaking = speakingAnnouncement([...others, ...earlier]);
  return speaking && textsOf(speaking);
}

export function sameTexts(a: RepositoryTexts, b: RepositoryTexts): boolean {
  const [one, other] = [a, b].map(({ name, description, webUrls, labels }) =>
    JSON.stringify([name, description, webUrls, labels]),
  );
  return one === other;
}

/** How a change of the texts must be dated to count: the clock of whoever wrote the last ones may run some minutes ahead. */
export function timeToSpeak(lastSpokenAt: number, now = unixNow()): number {
  const last = { created_at: lastSpokenAt };
  return isDatedAhead(last, now) ? now : replacementTime(last, now);
}
