import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RepoCoordinate } from "@/events/coordinates";
import { getZapEntry } from "@/events/discussion/zap-events";
import { COMMENT_KIND, REACTION_KIND } from "@/events/event-kinds";
import { repositoriesOf } from "@/events/items/item-events";
import { tagValues } from "@/events/tag-values";
import { compareEventsByTime } from "@/lib/newest-first";
import { deletionTombstones } from "@/nostr/event-store";
import { needsRight } from "@/repo/items/item-models";
import {
  isNotificationArchived,
  isNotificationRead,
  type NotificationReadState,
} from "../read-state/read-state";
import { lastActivity } from "../trusted-times";
import {
  type EventLookUp,
  isNotificationFor,
  isUnprovenZap,
  notificationThreadKey,
} from "./notification-events";

/** What belongs together in the inbox, and how much of it is read and archived. Times are unix seconds. */
interface ItemOfEvents {
  /** The id of the thread's root; of stars and zaps, what they are followed by the repository's coordinate. */
  rootId: string;
  /** Newest first. */
  events: readonly NostrEvent[];
  /** At least one event is. */
  unread: boolean;
  /** All events are. */
  archived: boolean;
  /** Newest first. */
  archivedEventIds: readonly string[];
  latestActivity: number;
  /** Oldest first. */
  unreadEventIds: readonly string[];
}

export interface ThreadNotification extends ItemOfEvents {
  kind: "thread";
}
export interface RepoStarNotification extends ItemOfEvents {
  kind: "repo-star";
  repoCoord: RepoCoordinate;
}
export interface RepoZapNotification extends ItemOfEvents {
  kind: "repo-zap";
  repoCoord: RepoCoordinate;
  totalSats: number;
}
export type NotificationItem = ThreadNotification | RepoStarNotification | RepoZapNotification;

export const STAR_KEY_PREFIX = "stars:";
export const ZAP_KEY_PREFIX = "zaps:";

/** Those that still ask for attention: what is archived doesn't. */
export function unreadVisibleEventIds({
  unreadEventIds,
  archivedEventIds,
}: Pick<NotificationItem, "unreadEventIds" | "archivedEventIds">): string[] {
  if (archivedEventIds.length === 0) return [...unreadEventIds];
  const archived = new Set(archivedEventIds);
  return unreadEventIds.filter((id) => !archived.has(id));
}

function totalSatsOf(receipts: readonly NostrEvent[]): number {
  return receipts.reduce((sum, receipt) => sum + (getZapEntry(receipt)?.amountSats ?? 0), 0);
}

/** The read state, with its lists made ready for questions about thousands of events. */
interface ReadMarks {
  isRead(event: NostrEvent): boolean;
  isArchived(event: NostrEvent): boolean;
}

export function readMarksOf(state: NotificationReadState): ReadMarks {
  const readIds = new Set(state.ri);
  const archivedIds = new Set(state.ai);
  return {
    isRead: (event) => isNotificationRead(event, state, readIds),
    isArchived: (event) => isNotificationArchived(event, state, archivedIds),
  };
}

function itemOfEvents(rootId: string, group: Iterable<NostrEvent>, marks: ReadMarks): ItemOfEvents {
  const events = [...group].sort((a, b) => compareEventsByTime(b, a));
  const unreadEventIds = events.flatMap((event) => (marks.isRead(event) ? [] : event.id)).reverse();
  const archivedEventIds = events.flatMap((event) => (marks.isArchived(event) ? event.id : []));
  return {
    rootId,
    events,
    unread: unreadEventIds.length > 0,
    archived: archivedEventIds.length === events.length,
    archivedEventIds,
    latestActivity: lastActivity(events),
    unreadEventIds,
  };
}

/** The item as if it were only about some of its events, which keep their order. */
export function narrowNotificationItem<Item extends NotificationItem>(
  item: Item,
  events: readonly NostrEvent[],
): Item {
  const kept = new Set(events.map(({ id }) => id));
  const unreadEventIds = item.unreadEventIds.filter((id) => kept.has(id));
  const archivedEventIds = item.archivedEventIds.filter((id) => kept.has(id));
  return {
    ...item,
    events,
    unread: unreadEventIds.length > 0,
    archived: archivedEventIds.length === events.length,
    archivedEventIds,
    latestActivity: lastActivity(events),
    unreadEventIds,
    ...(item.kind === "repo-zap" && { totalSats: totalSatsOf(events) }),
  };
}

/** Most recently active first; of equals the one that came first. */
export function byLatestActivity<Item extends { latestActivity: number }>(items: Item[]): Item[] {
  return items.sort((a, b) => b.latestActivity - a.latestActivity);
}

// There may be thousands of events, on any page. What goes through all of them yields wherever the page may have its
// turn.

function* groupEvents<Key extends string>(
  events: Iterable<NostrEvent>,
  keyOf: (event: NostrEvent) => Key | undefined,
): Generator<void, Map<Key, NostrEvent[]>> {
  const groups = new Map<Key, NostrEvent[]>();
  for (const event of events) {
    const key = keyOf(event);
    const group = key && groups.get(key);
    if (group) group.push(event);
    else if (key) groups.set(key, [event]);
    yield;
  }
  return groups;
}

interface ThreadCircumstances {
  lookUp: EventLookUp;
  /** Zaps of which it isn't known yet whether they are about an issue, patch or pull request. */
  unconfirmedZapIds: ReadonlySet<string>;
  /** Those statuses, notes and new versions that are by somebody who may. */
  validStatusEventIds: ReadonlySet<string>;
}

/** Whether the author of an item that isn't there has deleted it, as far as the event tells who that is. */
function isDeletedItem(id: string, event: NostrEvent): boolean {
  const authors =
    event.kind === COMMENT_KIND ? tagValues(event, "P") : [event.pubkey, ...tagValues(event, "p")];
  return authors.some((author) => deletionTombstones.isDeletedByAuthor(id, author));
}

/** One item for each thread in which others addressed the person. */
export function* buildThreadNotifications(
  events: Iterable<NostrEvent>,
  marks: ReadMarks,
  pubkey: string,
  { lookUp, unconfirmedZapIds, validStatusEventIds }: ThreadCircumstances,
): Generator<void, ThreadNotification[]> {
  const threads = yield* groupEvents(events, (event) => {
    if (needsRight(event) && !validStatusEventIds.has(event.id)) return undefined;
    if (unconfirmedZapIds.has(event.id) || isUnprovenZap(event, pubkey)) return undefined;
    const root = isNotificationFor(event, pubkey) ? notificationThreadKey(event, lookUp) : undefined;
    return root && !lookUp(root) && isDeletedItem(root, event) ? undefined : root;
  });
  const items: ThreadNotification[] = [];
  for (const [rootId, group] of threads) {
    items.push({ kind: "thread", ...itemOfEvents(rootId, group, marks) });
    yield;
  }
  return byLatestActivity(items);
}

function groupByRepository(
  events: Iterable<NostrEvent>,
  coordinates: readonly RepoCoordinate[],
  pubkey: string,
) {
  const wanted = new Set(coordinates);
  return groupEvents(events, (event) => {
    // "-" is the reaction of somebody who dislikes it.
    const isLeftOut = event.kind === REACTION_KIND ? event.content === "-" : isUnprovenZap(event, pubkey);
    if (isLeftOut || !isNotificationFor(event, pubkey)) return undefined;
    return repositoriesOf(event).find((coordinate) => wanted.has(coordinate));
  });
}

/** One item for each of the person's repositories that others starred. */
export function* buildRepoStarNotifications(
  reactions: Iterable<NostrEvent>,
  coordinates: readonly RepoCoordinate[],
  marks: ReadMarks,
  pubkey: string,
): Generator<void, RepoStarNotification[]> {
  const repositories = yield* groupByRepository(reactions, coordinates, pubkey);
  return byLatestActivity(
    Array.from(repositories, ([repoCoord, group]) => ({
      kind: "repo-star",
      repoCoord,
      ...itemOfEvents(STAR_KEY_PREFIX + repoCoord, group, marks),
    })),
  );
}

/** One item for each of the person's repositories that others zapped. */
export function* buildRepoZapNotifications(
  receipts: Iterable<NostrEvent>,
  coordinates: readonly RepoCoordinate[],
  marks: ReadMarks,
  pubkey: string,
): Generator<void, RepoZapNotification[]> {
  const repositories = yield* groupByRepository(receipts, coordinates, pubkey);
  return byLatestActivity(
    Array.from(repositories, ([repoCoord, group]) => ({
      kind: "repo-zap",
      repoCoord,
      totalSats: totalSatsOf(group),
      ...itemOfEvents(ZAP_KEY_PREFIX + repoCoord, group, marks),
    })),
  );
}
