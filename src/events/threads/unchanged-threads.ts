import type { ItemTimelineEntry, TimelineRevision } from "./item-timeline";
import type { ReplyTreeNode } from "./reply-tree";

function isSameNode(a: ReplyTreeNode, b: ReplyTreeNode): boolean {
  return (
    a.event === b.event &&
    a.missingParent === b.missingParent &&
    a.mention === b.mention &&
    a.children.length === b.children.length &&
    a.children.every((child, i) => child === b.children[i])
  );
}

function nodesOf(entries: readonly ItemTimelineEntry<TimelineRevision>[]): ReplyTreeNode[] {
  const nodes = entries.flatMap((entry) => (entry.type === "thread" ? entry.node : []));
  // The list grows while it is walked, so that answers come after what they answer.
  for (const node of nodes) for (const child of node.children) nodes.push(child);
  return nodes;
}

/**
 * Puts the earlier objects in place of new ones that say the same, so that a page draws only the comments around which
 * something changed.
 */
export function keepUnchangedThreads<Entry extends ItemTimelineEntry<TimelineRevision>>(
  earlier: readonly Entry[],
  entries: readonly Entry[],
): readonly Entry[] {
  const earlierNodes = new Map(nodesOf(earlier).map((node) => [node.event.id, node]));
  if (earlierNodes.size === 0) return entries;
  const kept = new Map<ReplyTreeNode, ReplyTreeNode>();
  for (const node of nodesOf(entries).reverse()) {
    const current = { ...node, children: node.children.map((child) => kept.get(child) ?? child) };
    const known = earlierNodes.get(node.event.id);
    kept.set(node, known && isSameNode(known, current) ? known : current);
  }
  return entries.map((entry) =>
    entry.type === "thread" ? { ...entry, node: kept.get(entry.node) ?? entry.node } : entry,
  );
}
