import type { EventFactory } from "applesauce-core/factories";
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepoCoordinate } from "@/events/coordinates";
import { COMMENT_KIND } from "@/events/event-kinds";
import { eventTemplate, newTemplate } from "@/events/event-template";
import { tagValue } from "@/events/tag-values";
import { commentTemplate, eventTag } from "./comment-event";

// Comments on lines of code, and the markers that close their threads.

export interface InlineCommentLocation {
  filePath?: string;
  /** The commit the comment was made against. */
  commitId?: string;
  /** A line number or a range such as "12-15", as written. */
  line?: string;
  lineRange?: readonly [first: number, last: number];
  /** Set for lines of the old side, which the change removed. */
  lineSide?: "del";
}

export function isInlineCodeComment(event: NostrEvent): boolean {
  return event.kind === COMMENT_KIND && event.tags.some(([name]) => name === "f");
}

/** Whether the comment marks a thread as resolved: the one whose first comment it answers. */
export function isResolutionComment(event: NostrEvent): boolean {
  return (
    event.kind === COMMENT_KIND && event.tags.some(([name, value]) => name === "l" && value === "resolved")
  );
}

/** The comment that a reply or a resolution marker is about. */
export function firstEventReference(event: NostrEvent): string | undefined {
  return tagValue(event, "e") || undefined;
}

function parseRange(line: string): readonly [number, number] | undefined {
  const [start = "", end] = line.split("-");
  const first = Number.parseInt(start, 10);
  const last = end ? Number.parseInt(end, 10) : first;
  return Number.isNaN(first) || Number.isNaN(last) ? undefined : [first, last];
}

export function parseInlineCommentLocation(event: NostrEvent): InlineCommentLocation {
  const [, line, side] = event.tags.find(([name]) => name === "line") ?? [];
  return {
    filePath: tagValue(event, "f"),
    commitId: tagValue(event, "c"),
    line,
    lineRange: parseRange(line ?? ""),
    lineSide: side === "del" ? "del" : undefined,
  };
}

export interface NewInlineCommentLocation {
  filePath: string;
  commitId?: string;
  line?: string;
  lineSide?: "del";
  repoCoords?: readonly RepoCoordinate[];
  relayHint?: string;
}

const ROOT_SCOPE: ReadonlySet<string> = new Set(["E", "K", "P"]);

function rootTags(root: NostrEvent): string[][] {
  return [eventTag("E", root), ["K", String(root.kind)], ["P", root.pubkey]];
}

export const InlineReviewCommentFactory = {
  /** The parent may be a version of the item, such as a later patch: the comment still belongs to the item. */
  forLocation(
    root: NostrEvent,
    parent: NostrEvent,
    content: string,
    location: NewInlineCommentLocation,
  ): EventFactory<typeof COMMENT_KIND> {
    const { filePath, commitId, line, lineSide, repoCoords = [], relayHint = "" } = location;
    const place = [
      ["f", filePath],
      ["alt", `Inline code review comment on ${filePath}`],
    ];
    if (commitId) place.push(["c", commitId]);
    if (line) place.push(lineSide ? ["line", line, lineSide] : ["line", line]);
    const repositories = repoCoords.map((coordinate) => ["q", coordinate, relayHint]);

    const build = async () => {
      const comment = await commentTemplate(parent, content);
      const tags =
        parent.id === root.id
          ? comment.tags
          : [...comment.tags.filter(([name = ""]) => !ROOT_SCOPE.has(name)), ...rootTags(root)];
      return { ...comment, tags: [...tags, ...place, ...repositories] };
    };
    return eventTemplate(build());
  },
};

export const ThreadResolutionFactory = {
  /** Marks the thread that begins with this comment as resolved. */
  create(root: NostrEvent, threadHead: NostrEvent): EventFactory<typeof COMMENT_KIND> {
    const tags = [
      eventTag("E", root),
      ["K", String(root.kind)],
      ["P", root.pubkey, ""],
      eventTag("e", threadHead),
      ["k", String(threadHead.kind)],
      ["p", threadHead.pubkey],
      ["l", "resolved"],
    ];
    return newTemplate(COMMENT_KIND, tags, "marked as resolved");
  },
};
