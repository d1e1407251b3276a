import type { NostrEvent } from "applesauce-core/helpers/event";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { sameStringSet } from "@/lib/sets";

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
}

export const DEFAULT_NOTIFICATION_READ_STATE: Readonly<NotificationReadState> = {
  rb: 0,
  ri: [],
  ab: 0,
  ai: [],
};

type Judged = Pick<NostrEvent, "id" | "created_at">;

/** `readIds` holds what the state's `ri` lists: made once for all events that are asked about. */
export function isNotificationRead(
  event: Judged,
  { rb }: Pick<NotificationReadState, "rb">,
  readIds: ReadonlySet<string>,
): boolean {
  return event.created_at <= rb || readIds.has(event.id);
}

/** `archivedIds` holds what the state's `ai` lists. */
export function isNotificationArchived(
  event: Judged,
  { ab }: Pick<NotificationReadState, "ab">,
  archivedIds: ReadonlySet<string>,
): boolean {
  return event.created_at <= ab || archivedIds.has(event.id);
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** Makes the best of what was stored or received; what has not all four fields counts as nothing read. */
export function parseNotificationReadState(value: unknown): NotificationReadState {
  const fields = isRecord(value) && ["rb", "ri", "ab", "ai"].every((name) => name in value) ? value : {};
  const time = (field: unknown) => (typeof field === "number" ? field : 0);
  const ids = (field: unknown) =>
    Array.isArray(field) ? field.filter((id): id is string => typeof id === "string") : [];
  return { rb: time(fields.rb), ri: ids(fields.ri), ab: time(fields.ab), ai: ids(fields.ai) };
}

export function isValidNotificationReadState(value: unknown): value is NotificationReadState {
  const isTime = (field: unknown) => Number.isSafeInteger(field) && Number(field) >= 0;
  const isIdList = (field: unknown) =>
    Array.isArray(field) && field.every((id) => typeof id === "string" && LOWER_HEX64_PATTERN.test(id));
  return isRecord(value) && isTime(value.rb) && isTime(value.ab) && isIdList(value.ri) && isIdList(value.ai);
}

/** Whether both say the same, however their lists are ordered. */
export function readStatesEqual(a: NotificationReadState, b: NotificationReadState): boolean {
  return a.rb === b.rb && a.ab === b.ab && sameStringSet(a.ri, b.ri) && sameStringSet(a.ai, b.ai);
}
