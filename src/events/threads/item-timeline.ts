import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Judge } from "@/events/authority/who-may-change-items";
import { getZapEntry } from "@/events/discussion/zap-events";
import { LABEL_KIND } from "@/events/event-kinds";
import { getHashtagLabels, getNewSubject } from "@/events/items/annotation-events";
import { type ItemEventList, itemsOf } from "@/events/items/item-events";
import { getItemSubject } from "@/events/items/item-readers";
import { isStatusEvent, type StatusName, statusNameFromKind } from "@/events/items/status-event";
import { groupBy } from "@/lib/group-by";
import { compareEventsByTime } from "@/lib/newest-first";
import { buildSubjectRenames } from "./current-item-state";
import { buildThreadFor, type ReplyTreeNode } from "./reply-tree";

/** What the timeline needs to know of a version of a patch or pull request. */
export interface TimelineRevision {
  createdAt: number;
  /** The patches or the update that it was sent as. */
  events: readonly NostrEvent[];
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

/** What stands beside the texts, above the timeline, or is told by the versions. */
type ShownElsewhere = "reactions" | "coverNotes" | "prUpdateEvents" | "patches";
type TimelineList = Exclude<ItemEventList, ShownElsewhere>;

interface ItemTimelineInput<Revision extends TimelineRevision>
  extends Readonly<Record<TimelineList, readonly NostrEvent[]>> {
  /** What the events are about. */
  rootEvent: NostrEvent;
  judge: Judge;
  revisions?: readonly Revision[];
}
type TimelineEvents = ItemTimelineInput<TimelineRevision>;

const ENTRIES_OF: Record<TimelineList, (input: TimelineEvents) => ItemTimelineEntry<never>[]> = {
  essentials: changeEntries,
  zaps: zapEntries,
  comments: threadEntries,
};

/** A zap is worth a line when somebody said something with it, or gave this much. */
const MIN_ZAP_SATS = 500;
const MIN_ZAP_MESSAGE = 19;

export function buildItemTimeline<Revision extends TimelineRevision>(
  input: ItemTimelineInput<Revision>,
): ItemTimelineEntry<Revision>[] {
  const { revisions = [] } = input;
  const entries: ItemTimelineEntry<Revision>[] = [
    ...Object.values(ENTRIES_OF).flatMap((entriesOf) => entriesOf(input)),
    ...revisions.map((revision) => ({ type: "revision" as const, revision, ts: revision.createdAt })),
  ];
  return entries.sort((a, b) => a.ts - b.ts || rankOf(a) - rankOf(b));
}

/** What happened in the same second: a new version first, then what was done about it, then what was said. */
function rankOf({ type }: ItemTimelineEntry): number {
  return type === "revision" ? 0 : type === "thread" ? 2 : 1;
}

function changeEntries(input: TimelineEvents): ItemTimelineEntry<never>[] {
  const { rootEvent: root, judge, essentials } = input;

  // Of several in one second, the one that counts comes last.
  const statuses = essentials.filter(isStatusEvent).sort(compareEventsByTime);
  const labels = essentials.filter((event) => event.kind === LABEL_KIND);
  const renames = labels
    .filter((event) => judge(event, root))
    .map((event) => ({ id: event.id, createdAt: event.created_at, value: getNewSubject(event) ?? "" }))
    .filter(({ value }) => value !== "")
    .sort((a, b) => a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1));

  return [
    ...statuses.map((event) => ({
      type: "status" as const,
      event,
      status: statusNameFromKind(event.kind),
      authorised: judge(event, root),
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
        authorised: judge(event, root),
        ts: event.created_at,
      }))
      .filter((entry) => entry.labels.length > 0),
  ];
}

function zapEntries({ zaps }: TimelineEvents): ItemTimelineEntry<never>[] {
  return zaps.flatMap((receipt) => {
    const zap = getZapEntry(receipt);
    if (!zap || (zap.amountSats < MIN_ZAP_SATS && zap.message.length < MIN_ZAP_MESSAGE)) return [];
    const { event, sender, amountSats, message } = zap;
    return [{ type: "zap" as const, event, sender, amountSats, message, ts: event.created_at }];
  });
}

/** Some programs let people comment on a later patch or update by itself. All other comments are about the item. */
function threadEntries({ rootEvent, comments, revisions = [] }: TimelineEvents): ItemTimelineEntry<never>[] {
  const sent = new Map(
    [rootEvent, ...revisions.flatMap(({ events }) => events)].map((event) => [event.id, event]),
  );
  const threads = groupBy(comments, (comment) => sent.get(itemsOf(comment)[0] ?? "") ?? rootEvent);
  return Array.from(threads).flatMap(([event, about]) => {
    const thread = buildThreadFor(event, about);
    return (thread?.children ?? []).map((node) => ({
      type: "thread" as const,
      node,
      ts: node.event.created_at,
    }));
  });
}
