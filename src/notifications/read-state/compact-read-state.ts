import type { NostrEvent } from "applesauce-core/helpers/event";
import { type Dated, unixNow } from "@/lib/newest-first";
import { isNotificationFor } from "../model/notification-events";
import { allMarkedUntil, LATE_EVENTS_S } from "../trusted-times";
import { isMarked, type Marks, type TimeOf, type Turn } from "./marks";
import { type NotificationReadState, withChangedMarks } from "./read-state";

/** A state has to fit into one encrypted event, which holds some 900 ids. */
const MOST_NAMED_IDS = 350;
const NAMED_IDS_LEFT = 200;
/** Events that are open although older than the time: all of these are named, or they would count as marked. */
const MOST_LEFT_OPEN = 200;
/** What is younger may not have arrived yet. Only a flood of events moves the time further. */
const LATEST_EVENTS_S = 3600;
/** No device that is still in use was away for longer, with an older level of an event in mind. */
const TURNS_REMEMBERED_S = 30 * 86_400;

/** Moves the time before which everything is marked forward, and no longer names what it has passed. */
function compactMarks(marks: Marks, events: readonly Dated[], timeOf: TimeOf, now: number): Marks {
  const listed = new Set(marks.ids);
  const open = events.filter((event) => event.created_at > marks.before && !isMarked(event, marks, listed));
  const oldestOpen = open.reduce((oldest, { created_at }) => Math.min(oldest, created_at), Infinity);
  const namedAfter = (time: number) => marks.ids.filter((id) => (timeOf(id) ?? Infinity) > time);

  let before = Math.max(marks.before, Math.min(oldestOpen - 1, allMarkedUntil(events, LATE_EVENTS_S, now)));
  let passed: readonly Dated[] = [];
  let ids = namedAfter(before);
  if (ids.length > MOST_NAMED_IDS) {
    // Somebody leaves one open for weeks, or gets very many. Then the few that are open are named instead.
    // Anybody can date their events ahead: those are left as they are.
    const times = ids.flatMap((id) => timeOf(id) ?? []).filter((time) => time <= now);
    times.sort((a, b) => b - a);
    const isFlood = (times[MOST_NAMED_IDS] ?? 0) > now - LATEST_EVENTS_S;
    const leftOpen = Object.values(marks.turns).filter(([level]) => level === 0).length;
    const openTimes = open.map(({ created_at }) => created_at).sort((a, b) => a - b);
    const later = Math.min(
      times[NAMED_IDS_LEFT] ?? before,
      isFlood ? now : now - LATEST_EVENTS_S,
      (openTimes[Math.max(0, MOST_LEFT_OPEN - leftOpen)] ?? Number.POSITIVE_INFINITY) - 1,
    );
    const openBefore = open.filter(({ created_at }) => created_at <= later);
    const left = namedAfter(later);
    if (later > before && openBefore.length < ids.length - left.length)
      [before, passed, ids] = [later, openBefore, left];
  }
  // Other devices take the later time as the reason why ids are gone.
  if (before === marks.before) return marks;

  const turns = Object.entries(marks.turns).filter(
    ([, [level, created_at]]) => level % 2 === 0 || created_at > Math.min(before, now - TURNS_REMEMBERED_S),
  );
  const leftOpen = passed
    .filter(({ id }) => !(id in marks.turns))
    .map(({ id, created_at }): [string, Turn] => [id, [0, created_at]]);
  return { before, ids, turns: Object.fromEntries([...turns, ...leftOpen]) };
}

/**
 * Says the same in fewer words, as far as everything is known that the person was told of since one of the state's
 * times: what is missing among the events would turn read or archived by itself.
 */
export function compactReadState(
  events: readonly NostrEvent[],
  state: NotificationReadState,
  pubkey: string,
  timeOf: TimeOf,
  isKnownSince: (time: number) => boolean,
  now = unixNow(),
): NotificationReadState {
  const others = events.filter((event) => isNotificationFor(event, pubkey));
  const compact = (marks: Marks) =>
    isKnownSince(marks.before) ? compactMarks(marks, others, timeOf, now) : marks;
  return withChangedMarks(state, compact, compact);
}
