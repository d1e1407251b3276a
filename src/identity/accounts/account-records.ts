import type { SerializedAccount } from "applesauce-accounts";

/** The accounts saved on this device, as every window reads and writes them. */

/**
 * What a window wants of a record: "saved" for who signed in or connected anew there, "listed" for who is only used
 * there, and "removed".
 */
export type RecordWish = "saved" | "listed" | "removed";

/**
 * The list to store. Only the window's own wishes change anything: records of other windows stay as they are stored,
 * also those that this version cannot restore.
 */
export function mergeRecords(
  stored: readonly unknown[],
  wishes: ReadonlyMap<string, RecordWish>,
  own: ReadonlyMap<string, SerializedAccount>,
): unknown[] {
  const kept = stored.flatMap((record) => {
    if (!isAccountRecord(record)) return [record];
    const wish = wishes.get(record.id);
    if (wish === "removed") return [];
    return [wish === "saved" ? (own.get(record.id) ?? record) : record];
  });
  const storedIds = new Set(stored.filter(isAccountRecord).map(({ id }) => id));
  const added = [...wishes].flatMap(([id, wish]) =>
    wish === "removed" || storedIds.has(id) ? [] : (own.get(id) ?? []),
  );
  return [...kept, ...added];
}

export function parseRecords(text: string | null): unknown[] {
  if (text === null) return [];
  const records: unknown = JSON.parse(text);
  if (!Array.isArray(records)) throw new Error("The stored value is not a list of accounts");
  return records;
}

export function isAccountRecord(value: unknown): value is SerializedAccount {
  if (typeof value !== "object" || value === null) return false;
  return ["id", "type", "pubkey"].every((field) => typeof Reflect.get(value, field) === "string");
}
