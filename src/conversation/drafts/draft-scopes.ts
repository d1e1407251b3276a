import { isPrivateCoordinate, isPrivateEventId } from "@/device/private-repository-registry";
import type { RepoCoordinate } from "@/events/coordinates";
import { toRepoCoordinate } from "@/events/coordinates";

// The places where people write, as keys of their drafts.

/** A new issue of the repository with this coordinate. */
export function newIssueDraftScope(repoCoordinate: RepoCoordinate): string {
  return `issue:${repoCoordinate}`;
}

/** A release of software of the repository with this coordinate. */
export function releaseDraftScope(repoCoordinate: RepoCoordinate): string {
  return `release:${repoCoordinate}`;
}

/** An answer to the event: an item, or one of its comments. */
export function replyDraftScope(eventId: string): string {
  return `comment:${eventId}`;
}

/** The note pinned above an item. */
export function coverNoteDraftScope(itemId: string): string {
  return `cover-note:${itemId}`;
}

/** The lines that an unsent comment on code belongs to. */
export interface InlineDraftLocation {
  filePath: string;
  commitId?: string | undefined;
  /** "12", or "12-15" */
  line?: string | undefined;
  /** Lines of the old version. */
  lineSide?: "del" | undefined;
}

/** What the scopes of all unsent comments on the code of an item begin with. */
export function inlineDraftPrefix(rootId: string, parentId: string): string {
  return `inline:${rootId}:${parentId}:`;
}

export function inlineDraftKey(rootId: string, parentId: string, location: InlineDraftLocation): string {
  const { filePath, commitId = "", line = "", lineSide = "" } = location;
  return inlineDraftPrefix(rootId, parentId) + JSON.stringify([filePath, commitId, line, lineSide]);
}

export function parseInlineDraftKey(key: string): InlineDraftLocation | undefined {
  try {
    const texts: unknown = JSON.parse(key.slice(key.indexOf("[")));
    if (!Array.isArray(texts) || texts.length !== 4 || !texts.every((text) => typeof text === "string"))
      return undefined;
    const [filePath = "", commitId, line, lineSide] = texts;
    if (lineSide !== "" && lineSide !== "del") return undefined;
    return {
      filePath,
      commitId: commitId || undefined,
      line: line || undefined,
      lineSide: lineSide || undefined,
    };
  } catch {
    return undefined;
  }
}

const placeOf = (scope: string) => scope.slice(scope.indexOf(":") + 1);

/** Whether people write there about the item with this id, or for the repository with this coordinate. */
export function isScopeAbout(scope: string, subject: string): boolean {
  return `${placeOf(scope)}:`.startsWith(`${subject}:`);
}

/** Whether the place is known to lie in a private repository. */
export function isPrivateScope(scope: string): boolean {
  const place = placeOf(scope);
  const repository = toRepoCoordinate(place);
  return repository ? isPrivateCoordinate(repository) : isPrivateEventId(place.split(":")[0] ?? "");
}

/** The same place in another copy of the repository; undefined where people write about something else. */
export function scopeInCopy(
  scope: string,
  newCopyOf: (copy: RepoCoordinate) => RepoCoordinate | undefined,
): string | undefined {
  const place = placeOf(scope);
  const copy = toRepoCoordinate(place);
  const moved = copy && newCopyOf(copy);
  return moved && scope.slice(0, -place.length) + moved;
}
