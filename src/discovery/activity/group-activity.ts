/*
 * Turns a flat list of events into threads, and threads into repository groups, and tells which
 * time section an event belongs to. Grouping by repository builds on the threads and keeps their
 * order, so groups, threads and the events within them all run from the newest down. Nothing is
 * stored between calls.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { startOfDay, startOfMonth, startOfWeek, subMonths, subWeeks } from "date-fns";
import type { RepoCoordinate } from "@/events/coordinates";
import { ISSUE_KIND } from "@/events/event-kinds";
import { itemsOf, repositoriesOf } from "@/events/items/item-events";
import { isStatusEvent } from "@/events/items/status-event";
import { compareEventsByTime } from "@/lib/newest-first";
import { activityRootKind, activityTitle, isActivityRoot, isRemark, rootKindNoun } from "./activity-events";

/** In the order shown. */
export const ACTIVITY_BUCKET_LABELS = {
  today: "Today",
  "this-week": "This week",
  "last-week": "Last week",
  "last-month": "Last month",
  older: "2 months ago",
} as const;

export type ActivityBucket = keyof typeof ACTIVITY_BUCKET_LABELS;

/** The section that a time falls into, by the local clock. */
export function activityBucket(createdAt: number, now = new Date()): ActivityBucket {
  const time = createdAt * 1000;
  // Weeks begin on Monday whatever the locale. On Wednesday, March 18, this one began on the 16th
  // and the last on the 9th.
  const week = startOfWeek(now, { weekStartsOn: 1 });
  // From the latest border to the earliest, as each test relies on those before it having failed.
  // Times ahead of the clock also count as today.
  if (time >= startOfDay(now).getTime()) return "today";
  if (time >= week.getTime()) return "this-week";
  if (time >= subWeeks(week, 1).getTime()) return "last-week";
  // Takes in the earlier days of the current month too: on March 18 it spans February 1 to March
  // 8.
  return time >= startOfMonth(subMonths(now, 1)).getTime() ? "last-month" : "older";
}

/** What somebody did about one issue, patch or pull request. */
export interface ActivityThread {
  /** Of the thread, or of what stands alone. */
  readonly id: string;
  /** When they began it themselves. */
  readonly rootEvent: NostrEvent | undefined;
  /** Shows until the root is known. */
  readonly fallbackTitle: string;
  /**
   * That of the root if they began it, else the one their latest event names.
   */
  readonly rootKind: number;
  /** Newest first, never empty. */
  readonly events: readonly [NostrEvent, ...NostrEvent[]];
}

export interface ActivityRepositoryGroup {
  readonly repoCoord: RepoCoordinate | undefined;
  readonly items: readonly [ActivityThread, ...ActivityThread[]];
}

const newestFirst = (a: NostrEvent, b: NostrEvent) => compareEventsByTime(b, a);

export function groupActivityThreads(events: readonly NostrEvent[]): ActivityThread[] {
  const roots = new Map(events.filter(isActivityRoot).map((event) => [event.id, event]));
  const threads = new Map<string, [NostrEvent, ...NostrEvent[]]>();
  const orphans: ActivityThread[] = [];
  for (const event of events) {
    const isRoot = isActivityRoot(event);
    if (!isRoot && !isRemark(event) && !isStatusEvent(event)) continue;
    // A root is filed under its own id, whatever its tags point to.
    const [rootId] = isRoot ? [event.id] : itemsOf(event);
    const thread = threads.get(rootId ?? "");
    // Without an id there is nothing to join by, so each such event becomes a thread of its own.
    if (rootId === undefined)
      orphans.push({
        id: event.id,
        rootEvent: undefined,
        fallbackTitle: activityTitle(event),
        rootKind: activityRootKind(event) ?? event.kind,
        events: [event],
      });
    else if (thread) thread.push(event);
    else threads.set(rootId, [event]);
  }
  const ofRoots = Array.from(threads, ([id, thread]): ActivityThread => {
    // Must come before thread[0] is read as the newest, here and in the final sort. The array was
    // made above, so the caller's list keeps its order.
    thread.sort(newestFirst);
    const rootEvent = roots.get(id);
    const namedKind = activityRootKind(thread[0]);
    return {
      id,
      rootEvent,
      fallbackTitle: rootEvent ? activityTitle(rootEvent) : `(${rootKindNoun(namedKind)})`,
      rootKind: rootEvent?.kind ?? namedKind ?? ISSUE_KIND,
      events: thread,
    };
  });
  return [...ofRoots, ...orphans].sort((a, b) => newestFirst(a.events[0], b.events[0]));
}

/** Comments don't say which repository they are about: what they are about does, as far as it is among `roots`. */
export function groupActivityByRepository(
  events: readonly NostrEvent[],
  roots: readonly NostrEvent[],
): ActivityRepositoryGroup[] {
  const rootsById = new Map(roots.map((root) => [root.id, root]));
  const groups = new Map<RepoCoordinate | undefined, [ActivityThread, ...ActivityThread[]]>();
  for (const thread of groupActivityThreads(events)) {
    const root = thread.rootEvent ?? rootsById.get(thread.id);
    // The first repository found wins, the root's before any that the events name, so a thread
    // lands in one group only.
    const [repoCoord] = [...(root ? [root] : []), ...thread.events].flatMap(repositoriesOf);
    const group = groups.get(repoCoord);
    if (group) group.push(thread);
    else groups.set(repoCoord, [thread]);
  }
  // A Map keeps the order of insertion, which puts the group with the latest thread first.
  return Array.from(groups, ([repoCoord, items]) => ({ repoCoord, items }));
}
