import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepoCoordinate } from "@/events/coordinates";
import { PATCH_KIND } from "@/events/event-kinds";
import { listedTagValues, tagValue, tagValues } from "@/events/tag-values";
import { unique } from "@/lib/sets";
import { itemsOf, PATCH_REVISION_MARKS, repositoriesOf } from "./item-events";
import { PATCH_STRUCTURE_TAGS } from "./item-readers";
import { extractPatchDiff, type PatchNumber } from "./patch-mail";
import { getPatchDescription, getPatchNumber, getPatchTitle, getPatchVersion } from "./patch-message";

/** What a patch says of itself. The commit ids are its author's claims until the patch was applied. */
export interface PatchEvent {
  readonly event: NostrEvent;
  readonly id: string;
  readonly pubkey: string;
  readonly createdAt: number;
  readonly subject: string;
  readonly body: string;
  /** The diff of its mail; empty for a cover letter. */
  readonly patchDiff: string;
  /** The lines of the diff that name its files. */
  readonly fileLines: readonly string[];
  readonly repoCoords: readonly RepoCoordinate[];
  readonly labels: readonly string[];
  /** It begins a new version of a series. */
  readonly isRootRevision: boolean;
  readonly isCoverLetter: boolean;
  /** Its place in the series that its author sent, where the mail says it. */
  readonly patchNumber: PatchNumber | undefined;
  /** The "v2" of its mail; 1 where that says nothing. */
  readonly version: number;
  readonly commitId: string | undefined;
  readonly parentCommitId: string | undefined;
  /** The patch that it follows, or whose series it begins anew. */
  readonly replyToId: string | undefined;
}

export function isPatchEvent(event: NostrEvent): boolean {
  return event.kind === PATCH_KIND;
}

const patches = new WeakMap<NostrEvent, PatchEvent>();

/** Reads a patch; its mail is read once for each event. */
export function patchEvent(event: NostrEvent): PatchEvent {
  if (!isPatchEvent(event)) throw new Error("Invalid patch event");
  const known = patches.get(event) ?? readPatch(event);
  patches.set(event, known);
  return known;
}

function readPatch(event: NostrEvent): PatchEvent {
  const marks = new Set(tagValues(event, "t"));
  const named = itemsOf(event);
  const answered = event.tags.find(([name, , , marker]) => name === "e" && marker === "reply")?.[1];
  const patchNumber = getPatchNumber(event);
  const patchDiff = extractPatchDiff(event.content);
  return {
    event,
    id: event.id,
    pubkey: event.pubkey,
    createdAt: event.created_at,
    subject: getPatchTitle(event),
    body: getPatchDescription(event),
    patchDiff,
    fileLines: patchDiff.match(/^diff --git .*$/gm) ?? [],
    repoCoords: repositoriesOf(event),
    labels: [...marks].filter((mark) => !PATCH_STRUCTURE_TAGS.has(mark)),
    isRootRevision: PATCH_REVISION_MARKS.some((mark) => marks.has(mark)),
    // Pages leave cover letters out: one with a diff would bring in what nobody saw.
    isCoverLetter: patchDiff === "" && (marks.has("cover-letter") || patchNumber?.number === 0),
    patchNumber,
    version: getPatchVersion(event),
    commitId: tagValue(event, "commit") || undefined,
    parentCommitId:
      tagValue(event, "parent-commit") ||
      /^base-commit:[ \t]*([0-9a-f]{40})[ \t]*\r?$/im.exec(event.content)?.[1]?.toLowerCase(),
    replyToId: named.find((id) => id === answered) ?? named[0],
  };
}

/** Where the commits of these patches can be fetched from, as the patches say. */
export function collectCloneUrls(series: readonly PatchEvent[]): string[] {
  return unique(series.flatMap(({ event }) => listedTagValues(event, "clone")));
}
