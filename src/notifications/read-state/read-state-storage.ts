import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import type { Dated } from "@/lib/newest-first";
import { believableState, type NotificationReadState, parseNotificationReadState } from "./read-state";

// What this device keeps, so that the next visit starts from it before any relay answers. It only saves time: where
// storage can't be used, nothing fails.

const notificationStateStorageKey = (pubkey: string) => `notifications_state:${pubkey}`;
const notificationTimestampsKey = (pubkey: string) => `notifications_timestamps:${pubkey}`;

function readJson(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? "null");
  } catch {
    return null;
  }
}

function writeJson(key: string, value: object): void {
  const text = JSON.stringify(value);
  try {
    if (text === "{}") localStorage.removeItem(key);
    else if (localStorage.getItem(key) !== text) localStorage.setItem(key, text);
  } catch {
    // The storage is full or blocked.
  }
}

export function readLocalNotificationState(pubkey: string): NotificationReadState {
  return believableState(parseNotificationReadState(readJson(notificationStateStorageKey(pubkey))));
}

export function writeLocalNotificationState(pubkey: string, state: NotificationReadState): void {
  writeJson(notificationStateStorageKey(pubkey), state);
}

/** When the events were made that the state names: they may not be loaded any more. */
function readNotificationTimestamps(pubkey: string): Map<string, number> {
  const stored = readJson(notificationTimestampsKey(pubkey));
  if (typeof stored !== "object" || stored === null || Array.isArray(stored)) return new Map();
  return new Map(Object.entries(stored).filter(([id, time]) => LOWER_HEX64_PATTERN.test(id) && isTime(time)));
}

const isTime = (value: unknown) => Number.isSafeInteger(value) && Number(value) >= 0;

/** Adds the times of events that the state names, and forgets those that it no longer does. Gives all that are kept. */
export function saveNotificationTimestamps(
  pubkey: string,
  { ri, ai }: Pick<NotificationReadState, "ri" | "ai">,
  events: Iterable<Dated>,
): ReadonlyMap<string, number> {
  const named = new Set([...ri, ...ai]);
  const times = readNotificationTimestamps(pubkey);
  for (const { id, created_at } of events) if (isTime(created_at)) times.set(id, created_at);
  for (const id of times.keys()) if (!named.has(id)) times.delete(id);
  writeJson(notificationTimestampsKey(pubkey), Object.fromEntries(times));
  return times;
}
