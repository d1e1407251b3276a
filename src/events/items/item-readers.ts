import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import { decodeRepoCoordinate, type RepoCoordinate } from "@/events/coordinates";
import { PATCH_KIND, PR_KIND, REPO_ANNOUNCEMENT_KIND } from "@/events/event-kinds";
import { tagValue } from "@/events/tag-values";
import { firstLineOf } from "@/lib/message-lines";
import { readableName } from "@/lib/readable-name";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { PATCH_REVISION_MARKS } from "./item-events";
import { getPatchDescription, getPatchTitle, UNTITLED } from "./patch-message";

/** Values of "t" tags that tell a patch's place in its series; they are never shown as labels. */
export const PATCH_STRUCTURE_TAGS: ReadonlySet<string> = new Set([
  ...PATCH_REVISION_MARKS,
  "root",
  "cover-letter",
]);

/** Where the event says that another one, which it names, can be found. */
export function eventRelayHint({ tags }: NostrEvent, id: string): string | undefined {
  return tags.find(([name, value, relay]) => name === "e" && value === id && relay)?.[2];
}

/** Where the event says its repositories can be found. */
export function addressRelayHints(event: NostrEvent): string[] {
  return normalizeRelayUrlList(
    event.tags.flatMap(([name, , relay, marker]) =>
      name === "a" && relay && marker !== "mention" ? [relay] : [],
    ),
  );
}

export function repositoryAnnouncementFilters(coordinates: readonly RepoCoordinate[]): Filter[] {
  return coordinates.flatMap((coordinate) => {
    const repository = decodeRepoCoordinate(coordinate);
    if (!repository) return [];
    return [
      {
        kinds: [REPO_ANNOUNCEMENT_KIND],
        authors: [repository.pubkey],
        "#d": [repository.identifier],
        limit: 1,
      },
    ];
  });
}

/** The title of an issue, patch or pull request as its author first wrote it. */
export function getItemSubject(event: NostrEvent): string {
  if (event.kind === PATCH_KIND) return getPatchTitle(event);
  return readableName(tagValue(event, "subject") ?? firstLineOf(event.content)) || UNTITLED;
}

export function getItemBody(event: NostrEvent): string {
  return event.kind === PATCH_KIND ? getPatchDescription(event) : event.content;
}

export function getPrTargetBranch(event: NostrEvent): string | undefined {
  return event.kind === PR_KIND ? tagValue(event, "b") || undefined : undefined;
}
