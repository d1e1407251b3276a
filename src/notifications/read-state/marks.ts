import type { Dated } from "@/lib/newest-first";
import { sameStringSet } from "@/lib/sets";

// Marks on notifications, "read" or "archived". Devices change them at the same time and hear of each other late, so
// each event has a level: 0 until somebody marks it, 1 once it is marked, 2 when the mark is taken back, 3 when it is
// set again. Odd levels are marked. Of two versions the higher level of each event counts: whatever reaches whom in
// which order, all end with the same, and nobody undoes what they have not seen.

export interface Marks {
  /** Every event up to this time (unix seconds) is at level 1. */
  before: number;
  /** Later events that are marked. */
  ids: readonly string[];
  /** The events that are at another level than these two say. */
  turns: Turns;
}

export type Turns = Readonly<Record<string, Turn>>;
/** The level of an event, and when the event was made. */
export type Turn = readonly [level: number, createdAt: number];

type Judge = (event: Dated) => number;

function levels({ before, ids, turns }: Marks, listed: ReadonlySet<string> = new Set(ids)): Judge {
  return ({ id, created_at }) => turns[id]?.[0] ?? (created_at <= before || listed.has(id) ? 1 : 0);
}

const isOdd = (level: number) => level % 2 === 1;

/** `listed` holds the ids of the marks: made once for all events that are asked about. */
export function isMarked(event: Dated, marks: Marks, listed?: ReadonlySet<string>): boolean {
  return isOdd(levels(marks, listed)(event));
}

/** Sets the mark, or takes it back. Gives the same object when all events are so already. */
function turn(marks: Marks, events: Iterable<Dated>, shallBeMarked: boolean): Marks {
  const levelOf = levels(marks);
  const turned = new Map(Array.from(events, (event) => [event.id, event] as const));
  for (const [id, event] of turned) if (isOdd(levelOf(event)) === shallBeMarked) turned.delete(id);
  if (turned.size === 0) return marks;
  const turns = new Map(Object.entries(marks.turns));
  for (const event of turned.values()) {
    const level = levelOf(event) + 1;
    if (level === 1) turns.delete(event.id);
    else turns.set(event.id, [level, event.created_at]);
  }
  const others = marks.ids.filter((id) => !turned.has(id));
  return {
    before: marks.before,
    ids: shallBeMarked ? [...others, ...turned.keys()] : others,
    turns: Object.fromEntries(turns),
  };
}

export function withMarks(marks: Marks, events: Iterable<Dated>): Marks {
  return turn(marks, events, true);
}

export function withoutMarks(marks: Marks, events: Iterable<Dated>): Marks {
  return turn(marks, events, false);
}

/** Marks everything up to a time, whether it is known here or not, and the given events. */
export function withAllMarked(marks: Marks, until: number, events: readonly Dated[]): Marks {
  const takenBack = Object.entries(marks.turns).map(([id, [, created_at]]) => ({ id, created_at }));
  const passed = new Set(events.flatMap(({ id, created_at }) => (created_at <= until ? id : [])));
  const raised =
    until > marks.before
      ? { ...marks, before: until, ids: marks.ids.filter((id) => !passed.has(id)) }
      : marks;
  return withMarks(raised, [...takenBack, ...events]);
}

/** What either of two versions knows. */
export function joinMarks(a: Marks, b: Marks): Marks {
  const [levelInA, levelInB] = [levels(a), levels(b)];
  const before = Math.max(a.before, b.before);
  const ids = new Set([...a.ids, ...b.ids]);
  const turns = new Map<string, Turn>();
  for (const [id, [, created_at]] of [...Object.entries(a.turns), ...Object.entries(b.turns)]) {
    const event = { id, created_at };
    const level = Math.max(levelInA(event), levelInB(event));
    if (level !== 1) turns.set(id, [level, created_at]);
    if (!isOdd(level)) ids.delete(id);
    else if (created_at > before) ids.add(id);
  }
  return { before, ids: [...ids], turns: Object.fromEntries(turns) };
}

/** What a change has added, as marks of their own. Joined to any other version they make the same change there. */
export function addedMarks(before: Marks, after: Marks): Marks {
  const known = new Set(before.ids);
  return {
    before: after.before > before.before ? after.before : 0,
    ids: after.ids.filter((id) => !known.has(id)),
    turns: Object.fromEntries(
      Object.entries(after.turns).filter(([id, [level]]) => before.turns[id]?.[0] !== level),
    ),
  };
}

/** Finds out when an event was made; many are known by their id alone. */
export type TimeOf = (id: string) => number | undefined;

/**
 * Leaves out the ids that another version no longer has to name, since its time has passed them. Where nobody here knows
 * how old an event is, a later time is taken to be the reason.
 */
export function withoutPassedIds(marks: Marks, other: Marks, timeOf: TimeOf): Marks {
  const named = new Set(other.ids);
  const ids = marks.ids.filter((id) => {
    if (named.has(id) || id in other.turns) return true;
    const time = timeOf(id);
    return time === undefined ? other.before <= marks.before : time > other.before;
  });
  return ids.length === marks.ids.length ? marks : { ...marks, ids };
}

/** Whether the marks say anything of single events that the other version doesn't. */
export function nameMore(marks: Marks, other: Marks, timeOf: TimeOf): boolean {
  const levelInOther = levels(other);
  return (
    marks.ids.some((id) => levelInOther({ id, created_at: timeOf(id) ?? Number.POSITIVE_INFINITY }) === 0) ||
    Object.entries(marks.turns).some(([id, [level, created_at]]) => level > levelInOther({ id, created_at }))
  );
}

export function sameMarks(a: Marks, b: Marks): boolean {
  const turnsOf = ({ turns }: Marks) => Object.entries(turns).map(([id, [level]]) => `${id}:${level}`);
  return a.before === b.before && sameStringSet(a.ids, b.ids) && sameStringSet(turnsOf(a), turnsOf(b));
}
