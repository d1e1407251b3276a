/*
 * Turns a notification item, and the root event of its thread where that is known, into the words,
 * types and addresses that rows show. Title, type and repository are searched in the root first
 * and then in the item's events, so there can be an answer before the root has arrived, and a
 * better one after. The activity summary takes its text from the unread events but its purpose
 * from all events of the item. No state is kept here between calls.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepoCoordinate } from "@/events/coordinates";
import { isResolutionComment } from "@/events/discussion/inline-comment-event";
import { getZapEntry } from "@/events/discussion/zap-events";
import {
  COMMENT_KIND,
  COVER_NOTE_KIND,
  GIT_REPLY_KIND,
  ISSUE_KIND,
  NOTE_KIND,
  PATCH_KIND,
  PR_KIND,
  PR_UPDATE_KIND,
  ZAP_RECEIPT_KIND,
} from "@/events/event-kinds";
import { repositoriesOf } from "@/events/items/item-events";
import { getPatchTitle, UNTITLED } from "@/events/items/patch-message";
import { isStatusEvent, type StatusName, statusNameFromKind } from "@/events/items/status-event";
import { tagValue } from "@/events/tag-values";
import { beginningOf } from "@/lib/excerpt";
import { newestEventOf } from "@/lib/newest-first";
import { countedText, formatCompactNumber } from "@/lib/number-text";
import { readableName } from "@/lib/readable-name";
import { unique } from "@/lib/sets";
import { eventAnchorId, toNevent } from "@/links/event-reference";
import { privateRelaysOf } from "@/nostr/where-to-ask";
import { notificationActor } from "./model/notification-events";
import type { NotificationItem, ThreadNotification } from "./model/notification-items";

// What a notification says: its title, who did what, and where it leads.

export type NotificationItemType = "issue" | "pr" | "patch" | "unknown";

/**
 * A kind that is missing here can't be the root item of a thread; lookups then give undefined,
 * which the searches below skip.
 */
const TYPE_BY_KIND: ReadonlyMap<number, Exclude<NotificationItemType, "unknown">> = new Map([
  [ISSUE_KIND, "issue"],
  [PR_KIND, "pr"],
  [PATCH_KIND, "patch"],
]);

/** The title that an issue, pull request or patch gives itself. */
function ownTitle(event: NostrEvent): string | undefined {
  // Keeps the text of a comment from being taken for the title of its thread.
  if (!TYPE_BY_KIND.has(event.kind)) return undefined;
  // The placeholder for an untitled patch is turned into an empty text below, so that the next
  // source gets its turn.
  const patchTitle = event.kind === PATCH_KIND ? getPatchTitle(event) : "";
  // `||` and not `??`, because an empty text must fall through as well: an empty subject with the
  // description "Hail", line break, "more" gives "Hail". If the content starts with a line break,
  // its first line is empty and the result is undefined.
  return (
    tagValue(event, "subject") ||
    (patchTitle === UNTITLED ? "" : patchTitle) ||
    tagValue(event, "description")?.split("\n", 1)[0] ||
    beginningOf(event.content.split("\n", 1)[0] ?? "", 80) ||
    undefined
  );
}

/** The events of the item, and before them the root of its thread once that is known. */
function withRoot(root: NostrEvent | undefined, { events }: NotificationItem): readonly NostrEvent[] {
  return root ? [root, ...events] : events;
}

export function notificationTitle(root: NostrEvent | undefined, item: NotificationItem): string | undefined {
  // Names are cleaned before the search, so a title of which nothing readable remains is passed
  // over for that of the next event.
  return withRoot(root, item)
    .map((event) => readableName(ownTitle(event) ?? ""))
    .find(Boolean);
}

/** For a thread whose title nobody can tell. */
export function untitledNotification({ rootId }: NotificationItem): string {
  return `Activity on ${rootId.slice(0, 8)}...`;
}

export function notificationItemType(
  root: NostrEvent | undefined,
  item: NotificationItem,
): NotificationItemType {
  const events = withRoot(root, item);
  // The kinds of all events come before any K tag, in which a comment names the kind of its root:
  // a lone comment with K 1621 makes an issue. A missing tag becomes NaN, which the map doesn't
  // hold.
  const kinds = [...events.map(({ kind }) => kind), ...events.map((event) => Number(tagValue(event, "K")))];
  return kinds.map((kind) => TYPE_BY_KIND.get(kind)).find(Boolean) ?? "unknown";
}

export function notificationRepoCoordinate(
  root: NostrEvent | undefined,
  item: NotificationItem,
): RepoCoordinate | undefined {
  // The first repository named wins, so one named by the root goes before those of later events.
  return withRoot(root, item).flatMap(repositoriesOf)[0];
}

/** Whoever was active last comes first. */
export function notificationActors(events: readonly NostrEvent[]): string[] {
  // Relies on events given newest first, and on `unique` keeping the first of each person.
  return unique(events.map(notificationActor));
}

/** Servers refuse addresses of several kilobytes, at the latest when the page is loaded again. */
const MOST_NAMED_IN_LINK = 100;

/** Leads to the thread and, within it, to what is unread; the page scrolls to the oldest of that. */
export function notificationLink(
  { rootId, events }: ThreadNotification,
  unreadEventIds: readonly string[],
): string {
  // Undefined for a thread without events; the address is then made without relay hints.
  const [newest] = events;
  const path = `/${toNevent(rootId, newest && privateRelaysOf(newest))}`;
  // Unread ids come oldest first, so the cut drops the newest, and the first anchor is the one to
  // scroll to.
  const anchors = unreadEventIds.slice(0, MOST_NAMED_IN_LINK).map(eventAnchorId);
  if (anchors.length === 0) return path;
  // The comma is encoded: two unread events A and B give "?unread=A%2CB#A".
  return `${path}?${new URLSearchParams({ unread: anchors.join(",") })}#${anchors[0]}`;
}

const STATUS_WORDS: Record<StatusName, string> = {
  resolved: "resolved",
  closed: "closed",
  open: "reopened",
  draft: "marked as draft",
};

function statusWord(status: StatusName, type: NotificationItemType): string {
  // Anything but an issue counts as merged, a thread of unknown type included.
  return status === "resolved" && type !== "issue" ? "merged" : STATUS_WORDS[status];
}

/** What somebody did in a thread of this type; `nested` where the thread is named above. */
export function activityVerb(event: NostrEvent, type: NotificationItemType, nested: boolean): string {
  // Statuses go first, as the switch has no case for them and would call them "updated".
  if (isStatusEvent(event)) return statusWord(statusNameFromKind(event.kind), type);
  switch (event.kind) {
    case ZAP_RECEIPT_KIND:
      return "zapped";
    case COMMENT_KIND:
      if (isResolutionComment(event)) return nested ? "resolved a thread" : "resolved a thread in";
      return nested ? "commented" : "commented on";
    case GIT_REPLY_KIND:
      return nested ? "commented" : "commented on";
    case COVER_NOTE_KIND:
      return nested ? "updated the cover note" : "updated the cover note of";
    case PR_KIND:
      return "opened a pull request";
    case ISSUE_KIND:
      return "opened an issue";
    case PATCH_KIND:
      return "sent a patch";
    case PR_UPDATE_KIND:
      return nested ? "pushed an update" : "pushed an update to";
    default:
      return "updated";
  }
}

export type NotificationPurpose = "new issue" | "new PR" | "new patch" | "new commits pushed";

export interface NotificationSummary {
  /** Why the thread is here at all. */
  purpose?: NotificationPurpose;
  /**
   * Left out, not empty, when nothing unread is worth a word.
   */
  unreadText?: string;
  hasMerge: boolean;
  hasClosed: boolean;
}

const PURPOSES = { issue: "new issue", pr: "new PR", patch: "new patch" } as const;

function purposeOf(events: readonly NostrEvent[]): NotificationPurpose | undefined {
  // An issue, pull request or patch among the events goes before an update: an item with both the
  // request and its update is a "new PR".
  const type = events.map(({ kind }) => TYPE_BY_KIND.get(kind)).find(Boolean);
  if (type) return PURPOSES[type];
  return events.some(({ kind }) => kind === PR_UPDATE_KIND) ? "new commits pushed" : undefined;
}

/** In few words what is new in a thread. Only statuses set by somebody who may count. */
export function notificationActivitySummary(
  { events, unreadEventIds }: NotificationItem,
  type: NotificationItemType,
  validStatusEventIds: readonly string[] = [],
): NotificationSummary {
  const unreadIds = new Set(unreadEventIds);
  const unread = events.filter(({ id }) => unreadIds.has(id));
  const count = (...kinds: number[]) => unread.filter(({ kind }) => kinds.includes(kind)).length;

  // Invalid statuses are dropped before the newest is chosen. Otherwise a later one by somebody
  // who may not set it would hide the one that counts.
  const statusEvent = newestEventOf(
    unread.filter((event) => isStatusEvent(event) && validStatusEventIds.includes(event.id)),
  );
  const status = statusEvent && statusNameFromKind(statusEvent.kind);
  const comments = count(COMMENT_KIND, NOTE_KIND, GIT_REPLY_KIND);
  const coverNotes = count(COVER_NOTE_KIND);
  // An event that yields no zap entry adds nothing.
  const sats = unread.reduce((sum, event) => sum + (getZapEntry(event)?.amountSats ?? 0), 0);
  const parts = [
    status && statusWord(status, type),
    count(PR_UPDATE_KIND) > 0 && "new revision",
    comments > 0 && `${comments} unread`,
    coverNotes > 0 && `${countedText(coverNotes, "cover note")} updated`,
    sats > 0 && `${formatCompactNumber(sats)} zapped`,
  ].filter(Boolean);

  // Looks at read events too, so the purpose outlasts the reading.
  const purpose = purposeOf(events);
  return {
    ...(purpose && { purpose }),
    ...(parts.length > 0 && { unreadText: parts.join(" · ") }),
    hasMerge: status === "resolved" && type !== "issue",
    hasClosed: status === "closed",
  };
}

/** 1234 reads 1.2k, and 2500000 reads 2.5M. */
export function satsText(sats: number): string {
  // Multiplying by ten before rounding down keeps one decimal: 12,345 gives 123.45, then 123, then
  // 12.3. Rounding down also keeps 999,999 at 999.9k, short of the next unit.
  const inUnits = (unit: number) => String(Math.floor((sats * 10) / unit) / 10);
  if (sats >= 1_000_000) return `${inUnits(1_000_000)}M`;
  return sats >= 1000 ? `${inUnits(1000)}k` : String(sats);
}
