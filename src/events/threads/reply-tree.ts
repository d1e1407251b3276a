import type { NostrEvent } from "applesauce-core/helpers/event";
import { COMMENT_KIND, LEGACY_REPLY_KINDS, PATCH_KIND, PR_KIND, PR_UPDATE_KIND } from "@/events/event-kinds";
import { itemsOf } from "@/events/items/item-events";
import { tagValue } from "@/events/tag-values";

export interface ReplyTreeNode {
  event: NostrEvent;
  /** Oldest first. */
  children: ReplyTreeNode[];
  /** The event answers another one that is not at hand. */
  missingParent?: true;
  /** The event hangs here because it mentions the one above, not as an answer. */
  mention?: true;
}

/** Comments of today and the replies of earlier protocol versions. */
export function isCommentEvent(event: NostrEvent): boolean {
  return event.kind === COMMENT_KIND || LEGACY_REPLY_KINDS.includes(event.kind);
}

function firstId(event: NostrEvent, matches: (name: string, marker: string | undefined) => boolean) {
  return event.tags.find(([name = "", id, , marker]) => id && matches(name, marker))?.[1];
}

export function getReplyParentId(event: NostrEvent): string | undefined {
  return (
    firstId(event, (name, marker) => name === "e" && marker === "reply") ??
    firstId(event, (name, marker) => name === "e" && marker === "root") ??
    firstId(event, (name, marker) => name === "e" && marker !== "mention") ??
    firstId(event, (name) => name === "E")
  );
}

function getMentionedEventIds(event: NostrEvent): string[] {
  return event.tags.flatMap(([name, id, , marker]) =>
    id && (name === "q" || (name === "e" && marker === "mention")) ? [id] : [],
  );
}

const VERSION_KINDS = [PATCH_KIND, PR_KIND, PR_UPDATE_KIND].map(String);

/** Said of a later patch or push, and not in answer to anybody. */
function isAboutVersion(event: NostrEvent): boolean {
  return VERSION_KINDS.includes(tagValue(event, "k") ?? "");
}

/**
 * Hangs each event under the one it answers. An event that only mentions others shows under each of them, but its
 * own answers only under the first: were they repeated too, a few dozen events that quote one another would make a
 * tree without end.
 */
export function buildReplyTree(events: Iterable<NostrEvent>): ReplyTreeNode[] {
  const nodes = new Map<string, ReplyTreeNode>();
  for (const event of events) if (!nodes.has(event.id)) nodes.set(event.id, { event, children: [] });

  const top: ReplyTreeNode[] = [];
  for (const node of nodes.values()) {
    const parentId = getReplyParentId(node.event);
    const parent = parentId && nodes.get(parentId);
    if (parent) {
      parent.children.push(node);
      continue;
    }
    const mentioned = new Set(getMentionedEventIds(node.event).flatMap((id) => nodes.get(id) ?? []));
    if (parentId && mentioned.size === 0 && !isAboutVersion(node.event)) node.missingParent = true;
    const root = nodes.get(itemsOf(node.event)[0] ?? "");
    if (root) {
      root.children.push(node);
    } else if (mentioned.size > 0) {
      node.mention = true;
      const [first, ...others] = mentioned;
      first?.children.push(node);
      for (const other of others) other.children.push({ event: node.event, children: [], mention: true });
    } else {
      top.push(node);
    }
  }
  for (const node of nodes.values())
    if (node.children.length > 1) node.children.sort((a, b) => a.event.created_at - b.event.created_at);
  return top;
}

/** The discussion under one event; undefined when the event itself answers one of its replies. */
export function buildThreadFor(root: NostrEvent, replies: readonly NostrEvent[]): ReplyTreeNode | undefined {
  const node = buildReplyTree([root, ...replies]).find(({ event }) => event.id === root.id);
  if (node) delete node.missingParent;
  return node;
}

/** All answers below the node, at any depth. */
export function countThreadReplies(node: ReplyTreeNode): number {
  let count = 0;
  const open = [...node.children];
  for (let next = open.pop(); next; next = open.pop()) {
    count += 1;
    for (const child of next.children) open.push(child);
  }
  return count;
}
