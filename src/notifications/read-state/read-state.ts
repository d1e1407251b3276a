import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { isRecord } from "@/lib/is-record";
import type { Dated } from "@/lib/newest-first";
import { believableUntil, lastingUntil } from "../trusted-times";
import {
  addedMarks,
  isMarked,
  joinMarks,
  type Marks,
  nameMore,
  sameMarks,
  type TimeOf,
  type Turn,
  type Turns,
  withoutPassedIds,
} from "./marks";

/**
 * Which notifications a person has read and archived. Everything up to a moment is; after it, only what the lists name.
 * The short names are those of the encrypted events that devices exchange.
 */
export interface NotificationReadState {
  /** Read before: every event up to this time (unix seconds) is read. */
  rb: number;
  /** Ids of later events that are read. */
  ri: string[];
  /** Archived before. */
  ab: number;
  /** Ids of later events that are archived. */
  ai: string[];
  /** Events that were marked unread again, or are unread although older than `rb`. */
  rt?: Turns;
  /** The same for the archive. */
  at?: Turns;
  /** When somebody last brought back an earlier version (in milliseconds). What was said before no longer counts. */
  v?: number;
}

export const DEFAULT_NOTIFICATION_READ_STATE: Readonly<NotificationReadState> = {
  rb: 0,
  ri: [],
  ab: 0,
  ai: [],
};

function readMarks({ rb, ri, rt = {} }: NotificationReadState): Marks {
  return { before: rb, ids: ri, turns: rt };
}

function archiveMarks({ ab, ai, at = {} }: NotificationReadState): Marks {
  return { before: ab, ids: ai, turns: at };
}

function stateOf(read: Marks, archived: Marks, v = 0): NotificationReadState {
  return {
    rb: read.before,
    ri: [...read.ids],
    ab: archived.before,
    ai: [...archived.ids],
    ...(Object.keys(read.turns).length > 0 && { rt: read.turns }),
    ...(Object.keys(archived.turns).length > 0 && { at: archived.turns }),
    ...(v > 0 && { v }),
  };
}

/** The state with other marks; the same object when they are the same. */
export function withChangedMarks(
  state: NotificationReadState,
  changeRead: (marks: Marks) => Marks,
  changeArchived: (marks: Marks) => Marks = (marks) => marks,
): NotificationReadState {
  const [read, archived] = [readMarks(state), archiveMarks(state)];
  const [nextRead, nextArchived] = [changeRead(read), changeArchived(archived)];
  return nextRead === read && nextArchived === archived ? state : stateOf(nextRead, nextArchived, state.v);
}

/** `readIds` holds what the state's `ri` lists: made once for all events that are asked about. */
export function isNotificationRead(
  event: Dated,
  state: NotificationReadState,
  readIds: ReadonlySet<string>,
): boolean {
  return isMarked(event, readMarks(state), readIds);
}

/** `archivedIds` holds what the state's `ai` lists. */
export function isNotificationArchived(
  event: Dated,
  state: NotificationReadState,
  archivedIds: ReadonlySet<string>,
): boolean {
  return isMarked(event, archiveMarks(state), archivedIds);
}

/** Events that are unread, or in the inbox, although what is as old is not: pages that look for the newest miss them. */
export function eventsLeftBehind({ rt = {}, at = {} }: NotificationReadState): Dated[] {
  return [...Object.entries(rt), ...Object.entries(at)].flatMap(([id, [level, created_at]]) =>
    level % 2 ? [] : { id, created_at },
  );
}

/** An earlier version as the newest one. */
export function broughtBack(
  version: NotificationReadState,
  current: NotificationReadState,
): NotificationReadState {
  return { ...structuredClone(version), v: Math.max(Date.now(), (current.v ?? 0) + 1) };
}

// Two versions

/** Whether both say the same, however their lists are ordered. */
export function readStatesEqual(a: NotificationReadState, b: NotificationReadState): boolean {
  return (
    (a.v ?? 0) === (b.v ?? 0) &&
    sameMarks(readMarks(a), readMarks(b)) &&
    sameMarks(archiveMarks(a), archiveMarks(b))
  );
}

/** Makes the change from `before` to `after` on any other state. */
export function readStatePatch(
  before: NotificationReadState,
  after: NotificationReadState,
): (state: NotificationReadState) => NotificationReadState {
  const read = addedMarks(readMarks(before), readMarks(after));
  const archived = addedMarks(archiveMarks(before), archiveMarks(after));
  return (state) =>
    stateOf(joinMarks(readMarks(state), read), joinMarks(archiveMarks(state), archived), state.v);
}

/** The least that still gives the same patch: queued changes would fill the storage with copies of whole states. */
export function shortestPatchStates(
  before: NotificationReadState,
  after: NotificationReadState,
): { before: NotificationReadState; after: NotificationReadState } {
  const read = addedMarks(readMarks(before), readMarks(after));
  const archived = addedMarks(archiveMarks(before), archiveMarks(after));
  const none = { ids: [], turns: {} };
  return {
    before: stateOf({ ...none, before: before.rb }, { ...none, before: before.ab }),
    after: stateOf({ ...read, before: after.rb }, { ...archived, before: after.ab }),
  };
}

function withTimes(state: NotificationReadState, change: (time: number) => number): NotificationReadState {
  return { ...state, rb: change(state.rb), ab: change(state.ab) };
}

/** The state as far as this device may believe its times. */
export function believableState(state: NotificationReadState): NotificationReadState {
  return withTimes(state, (time) => believableUntil(time));
}

/**
 * What this device knows, together with what another published. Either may not have seen the other: a relay keeps the
 * latest version only, whoever it comes from.
 */
export function mergeReadStates(
  own: NotificationReadState,
  published: NotificationReadState,
  timeOf: TimeOf,
): NotificationReadState {
  const [ownV, publishedV] = [own.v ?? 0, published.v ?? 0];
  const believable = believableState(published);
  if (ownV !== publishedV) return ownV > publishedV ? own : believable;
  const merge = (marks: Marks, other: Marks) => joinMarks(withoutPassedIds(marks, other, timeOf), other);
  return stateOf(
    merge(readMarks(own), readMarks(believable)),
    merge(archiveMarks(own), archiveMarks(believable)),
    ownV,
  );
}

/** Whether there is something to publish. */
export function saysMoreThan(
  own: NotificationReadState,
  published: NotificationReadState,
  timeOf: TimeOf,
): boolean {
  const [ownV, publishedV] = [own.v ?? 0, published.v ?? 0];
  if (ownV !== publishedV) return ownV > publishedV;
  const lasting = withTimes(published, (time) => lastingUntil(time));
  const believable = believableState(published);
  return (
    own.rb > lasting.rb ||
    own.ab > lasting.ab ||
    nameMore(readMarks(own), readMarks(believable), timeOf) ||
    nameMore(archiveMarks(own), archiveMarks(believable), timeOf)
  );
}

/** The state as the next version, which must not take back what the newest one says. */
export function sayingNoLess(
  state: NotificationReadState,
  newest: NotificationReadState,
): NotificationReadState {
  const lasting = withTimes(newest, (time) => lastingUntil(time));
  const isLess = state.rb < lasting.rb || state.ab < lasting.ab;
  if (!isLess || (state.v ?? 0) !== (newest.v ?? 0)) return state;
  return stateOf(
    joinMarks(readMarks(state), readMarks(lasting)),
    joinMarks(archiveMarks(state), archiveMarks(lasting)),
    state.v,
  );
}

// Reading what was stored or received

const isWholeNumber = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;
const isId = (value: unknown): value is string =>
  typeof value === "string" && LOWER_HEX64_PATTERN.test(value);
const isTurn = (value: unknown): value is Turn =>
  Array.isArray(value) && value.length === 2 && value.every(isWholeNumber);
const isTurns = (value: unknown): value is Turns =>
  isRecord(value) && Object.keys(value).every(isId) && Object.values(value).every(isTurn);

/** Makes the best of it; what has not all of the first four fields counts as nothing read. */
export function parseNotificationReadState(value: unknown): NotificationReadState {
  const fields = isRecord(value) && ["rb", "ri", "ab", "ai"].every((name) => name in value) ? value : {};
  const marks = (before: unknown, ids: unknown, turns: unknown): Marks => ({
    before: typeof before === "number" ? before : 0,
    ids: Array.isArray(ids) ? ids.filter((id): id is string => typeof id === "string") : [],
    turns: isTurns(turns) ? turns : {},
  });
  return stateOf(
    marks(fields.rb, fields.ri, fields.rt),
    marks(fields.ab, fields.ai, fields.at),
    isWholeNumber(fields.v) ? fields.v : 0,
  );
}

export function isValidNotificationReadState(value: unknown): value is NotificationReadState {
  return (
    isRecord(value) &&
    [value.rb, value.ab].every(isWholeNumber) &&
    [value.ri, value.ai].every((ids) => Array.isArray(ids) && ids.every(isId)) &&
    [value.rt, value.at].every((turns) => turns === undefined || isTurns(turns)) &&
    (value.v === undefined || isWholeNumber(value.v))
  );
}
