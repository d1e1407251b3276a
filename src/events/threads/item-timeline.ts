import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RoleHistory } from "@/events/authority/role-history";
import { getZapEntry } from "@/events/discussion/zap-events";
import { LABEL_KIND, STATUS_KIND_SET } from "@/events/event-kinds";
import { getHashtagLabels, getNewSubject } from "@/events/items/annotation-events";
import { getItemSubject } from "@/events/items/item-readers";
import { type StatusName, statusNameFromKind } from "@/events/items/status-event";
import { tagValue } from "@/events/tag-values";
import { groupBy } from "@/lib/group-by";
import { buildSubjectRenames } from "./current-item-state";
import { buildThreadFor, getNip10Root, type ReplyTreeNode } from "./reply-tree";
import { isAuthorisedForItem, isValidStatusEvent } from "./who-may-change-items";

/** What the timeline needs to know of a version of a patch or pull request. */
export interface TimelineRevision {
  createdAt: number;
  /** The first patch of this version, for patches. */
  rootPatchEvent?: NostrEvent;
}

/** One entry of an item's page, at `ts` in unix seconds. */
export type ItemTimelineEntry<Revision extends TimelineRevision = TimelineRevision> = { ts: number } & (
  | { type: "status"; event: NostrEvent; status: StatusName; authorised: boolean }
  | { type: "rename"; event: NostrEvent; oldSubject: string; newSubject: string }
  | { type: "label"; event: NostrEvent; labels: string[]; authorised: boolean }
  | { type: "zap"; event: NostrEvent; sender: string; amountSats: number; message: string }
  | { type: "thread"; node: ReplyTreeNode }
  | { type: "revision"; revision: Revision }
);

export interface ItemTimelineInput<Revision extends TimelineRevision> {
  itemType: "issue" | "patch" | "pr";
  rootEvent: NostrEvent;
  comments: readonly NostrEvent[];
  essentials: readonly NostrEvent[];
  zaps: readonly NostrEvent[];
  authorisedUsers: ReadonlySet<string>;
  roleHistory?: RoleHistory;
  /** The first patches of all versions: comments on each stand beside that version. */
  revisionRootIds?: ReadonlySet<string>;
  revisions?: readonly Revision[];
}

/** A zap is worth a line when somebody said something with it, or gave this much. */
const MIN_ZAP_SATS = 500;
const MIN_ZAP_MESSAGE = 19;

export function buildItemTimeline<Revision extends TimelineRevision>(
  input: ItemTimelineInput<Revision>,
): ItemTimelineEntry<Revision>[] {
  const entries: ItemTimelineEntry<Revision>[] = [...changeEntries(input), ...threadEntries(input)];
  if (input.itemType !== "issue")
    for (const revision of input.revisions ?? [])
      entries.push({ type: "revision", revision, ts: revision.createdAt });
  return entries.sort((a, b) => a.ts - b.ts || rankOf(a) - rankOf(b));
}

/** What happened in the same second: a new version first, then what was done about it, then what was said. */
function rankOf({ type }: ItemTimelineEntry): number {
  return type === "revision" ? 0 : type === "thread" ? 2 : 1;
}

function changeEntries(input: ItemTimelineInput<TimelineRevision>): ItemTimelineEntry<never>[] {
  const { rootEvent: root, authorisedUsers, roleHistory, essentials } = input;
  const isAuthorised = (event: NostrEvent) => isAuthorisedForItem(event, root, authorisedUsers, roleHistory);

  const statuses = essentials.filter(
    (event) => STATUS_KIND_SET.has(event.kind) && getNip10Root(event) === root.id,
  );
  const labels = essentials.filter((event) => event.kind === LABEL_KIND);
  const renames = labels
    .filter(isAuthorised)
    .map((event) => ({ id: event.id, createdAt: event.created_at, value: getNewSubject(event) ?? "" }))
    .filter(({ value }) => value !== "")
    .sort((a, b) => a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1));

  return [
    ...statuses.map((event) => ({
      type: "status" as const,
      event,
      status: statusNameFromKind(event.kind),
      authorised: isValidStatusEvent(event, root, authorisedUsers, roleHistory),
      ts: event.created_at,
    })),
    ...buildSubjectRenames(getItemSubject(root), renames, labels).map((rename) => ({
      type: "rename" as const,
      ...rename,
      ts: rename.event.created_at,
    })),
    ...labels
      .map((event) => ({
        type: "label" as const,
        event,
        labels: getHashtagLabels(event),
        authorised: isAuthorised(event),
        ts: event.created_at,
      }))
      .filter((entry) => entry.labels.length > 0),
    ...input.zaps.flatMap((receipt) => {
      const zap = getZapEntry(receipt);
      if (!zap || (zap.amountSats < MIN_ZAP_SATS && zap.message.length < MIN_ZAP_MESSAGE)) return [];
      const { event, sender, amountSats, message } = zap;
      return [{ type: "zap" as const, event, sender, amountSats, message, ts: event.created_at }];
    }),
  ];
}

function threadEntries(input: ItemTimelineInput<TimelineRevision>): ItemTimelineEntry<never>[] {
  const { itemType, rootEvent, comments, revisionRootIds, revisions = [] } = input;
  const threadsUnder = (root: NostrEvent, replies: readonly NostrEvent[]) =>
    (buildThreadFor(root, replies)?.children ?? []).map((node) => ({
      type: "thread" as const,
      node,
      ts: node.event.created_at,
    }));
  if (itemType !== "patch") return threadsUnder(rootEvent, comments);

  const commentsByRoot = groupBy(comments, (comment) => tagValue(comment, "E"));
  const onItem = revisionRootIds?.size
    ? comments.filter((comment) => [undefined, rootEvent.id].includes(tagValue(comment, "E")))
    : comments;
  return [
    ...threadsUnder(rootEvent, onItem),
    ...revisions.flatMap(({ rootPatchEvent: patch }) =>
      patch && patch.id !== rootEvent.id ? threadsUnder(patch, commentsByRoot.get(patch.id) ?? []) : [],
    ),
  ];
}
