import { type Dated, isDatedAhead, unixNow } from "@/lib/newest-first";

// What a time may do to somebody's notifications. Any of three clocks may be wrong: the one of this device, that of
// whoever dated an event, and that of the device that said until when everything is read.

const DAY_S = 86_400;

/** What is signed without a network reaches people late. Younger events are marked one by one. */
export const LATE_EVENTS_S = 3 * DAY_S;

/** A clock that is further behind reaches no relay, since their certificates aren't valid yet. */
const MOST_CLOCK_LAG_S = 30 * DAY_S;

/** Whether a time lies so far ahead that this clock can't be the one that is wrong. */
function isImpossible(time: number, now: number): boolean {
  return time > now + MOST_CLOCK_LAG_S;
}

// Of events

/** People are told of such an event once its time has come. */
export function isYetToCome({ created_at }: Pick<Dated, "created_at">, now = unixNow()): boolean {
  return isImpossible(created_at, now);
}

/** Anybody can date an event ahead; that must not keep others below it. Newest first. */
export function lastActivity(events: readonly Pick<Dated, "created_at">[]): number {
  return (events.find((event) => !isDatedAhead(event)) ?? events[0])?.created_at ?? 0;
}

// Up to which everything is marked, whether it has arrived or not

/**
 * The latest such time that leaves out what is younger than `age`. If this clock is ahead, the events aren't: then it is
 * a day before the newest, since others may still arrive.
 */
export function allMarkedUntil(events: readonly Dated[], age: number, now = unixNow()): number {
  const newest = events.reduce((latest, event) => {
    return isDatedAhead(event, now) ? latest : Math.max(latest, event.created_at);
  }, 0);
  return newest > 0 ? Math.min(now - age, newest - DAY_S) : now - age;
}

/**
 * What this device may believe of another's. Where one lies some hours ahead, it is this clock that is set to the wrong
 * zone or day. A later one could hide for long what is still to come.
 */
export function believableUntil(time: number, now = unixNow()): number {
  return time > now + DAY_S ? now - LATE_EVENTS_S : time;
}

/** What the next version has to say again. Where only this clock is behind, the others would lose it. */
export function lastingUntil(time: number, now = unixNow()): number {
  return isImpossible(time, now) ? 0 : time;
}
