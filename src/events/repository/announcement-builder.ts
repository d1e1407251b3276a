import type { EventTemplate, NostrEvent } from "nostr-tools/pure";
import { maintainersProjection } from "@/events/authority/announcement-roles";
import { ROLE_TAG_NAMES } from "@/events/authority/role-record";
import { type RepositoryTexts, sameTexts, textsOf } from "@/events/authority/speaking-announcement";
import { REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { withTags } from "@/events/tag-values";
import { replacementTime, unixNow } from "@/lib/newest-first";

/** The tags that say who belongs to a repository: every rewrite makes them anew and keeps all others. */
export const MEMBERSHIP_TAG_NAMES: ReadonlySet<string> = new Set([...ROLE_TAG_NAMES, "maintainers"]);

export function buildAnnouncementWithRoles(
  announcement: Pick<EventTemplate, "content" | "tags">,
  roleTags: readonly string[][],
  created_at: number,
): EventTemplate {
  const kept = announcement.tags.filter(([name = ""]) => !MEMBERSHIP_TAG_NAMES.has(name));
  return {
    kind: REPO_ANNOUNCEMENT_KIND,
    content: announcement.content,
    created_at,
    tags: [...kept, ...roleTags, ["maintainers", ...maintainersProjection(roleTags)]],
  };
}

export function replacementAnnouncementTemplate(
  announcement: NostrEvent,
  roleTags: readonly string[][],
  now?: number,
): EventTemplate {
  return buildAnnouncementWithRoles(announcement, roleTags, replacementTime(announcement, now));
}

export const TEXT_TAG_NAMES: ReadonlySet<string> = new Set(["name", "description", "alt", "web", "t"]);

export function alternativeText(name: string): string {
  return `git repository: ${name}`;
}

/**
 * A maintainer's announcement with what counts now in place of their own old texts: whatever they change in it makes it
 * the newest, which speaks for the whole repository.
 */
export function withCurrentTexts(own: NostrEvent, current: RepositoryTexts): NostrEvent {
  if (sameTexts(textsOf(own), current)) return own;
  const { name, description, webUrls, labels } = current;
  return withTags(own, [
    ...own.tags.filter(([tag = ""]) => !TEXT_TAG_NAMES.has(tag)),
    ["name", name],
    ["description", description],
    ["alt", alternativeText(name)],
    ...webUrls.map((url) => ["web", url]),
    ...labels.map((label) => ["t", label]),
  ]);
}

/** The first commit that only this repository has: what tells it from a fork under the same name. */
export function earliestUniqueCommitOf(announcement: NostrEvent | undefined): string | undefined {
  return announcement?.tags.find(([name, commit, mark]) => name === "r" && commit && mark === "euc")?.[1];
}

interface NewRepository {
  readonly identifier: string;
  readonly name: string;
  readonly description: string;
  readonly cloneUrls: readonly string[];
  readonly relayUrls: readonly string[];
  readonly earliestUniqueCommit: string;
  readonly isPrivate: boolean;
}

export const RepositoryAnnouncementFactory = {
  create(repository: NewRepository): EventTemplate {
    const { identifier, name, description, cloneUrls, relayUrls, earliestUniqueCommit, isPrivate } =
      repository;
    return {
      kind: REPO_ANNOUNCEMENT_KIND,
      content: "",
      created_at: unixNow(),
      tags: [
        ["d", identifier],
        ["name", name],
        ["description", description],
        ["clone", ...cloneUrls],
        ["relays", ...relayUrls],
        ["r", earliestUniqueCommit, "euc"],
        ...(isPrivate ? [["private", "true"]] : []),
        ["alt", alternativeText(name)],
      ],
    };
  },
};
