/*
 * Writes events straight into the page's IndexedDB, so that a benchmark can start with a device
 * that already knows many. The key of an entry is made of kind, pubkey and identifier, and a later
 * event with the same key replaces the earlier one.
 */
import type { Page } from "playwright-core";

export const pubkeyOf = (i: number) => (i + 1).toString(16).padStart(64, "0");

export interface RememberedEvent {
  kind: number;
  pubkey: string;
  content?: string;
  created_at?: number;
  /** Of an addressable event. */
  identifier?: string;
  tags?: string[][];
}

/** Leaves replaceable events on the device, as years of use do. */
export async function rememberEvents(page: Page, events: readonly RememberedEvent[]): Promise<void> {
  const entries = events.map(({ kind, pubkey, identifier = "", ...rest }, i) => {
    // The ids stay distinct while a call brings fewer than 100,000 events: index 5 of kind 0 gives
    // 100,005, in hexadecimal and plus one.
    const event = {
      id: pubkeyOf(i + kind * 100_000 + 100_000),
      pubkey,
      kind,
      created_at: 1_700_000_000,
      tags: [],
      content: "",
      sig: "0".repeat(128),
      ...rest,
    };
    return {
      key: `${kind}:${pubkey}:${identifier}`,
      event,
      tags: [],
      age: -event.created_at,
      storedAt: Date.now(),
      verified: true,
    };
  });
  await page.evaluate(async (stored) => {
    const database = await new Promise<IDBDatabase>((resolve, reject) => {
      // No version is given, so the page must have created the database and its store before.
      const opening = indexedDB.open("brambleport-events");
      opening.onsuccess = () => resolve(opening.result);
      opening.onerror = () => reject(opening.error);
    });
    const transaction = database.transaction("events", "readwrite");
    for (const entry of stored) transaction.objectStore("events").put(entry);
    await new Promise((resolve, reject) => {
      transaction.oncomplete = resolve;
      transaction.onabort = () => reject(transaction.error);
    });
    database.close();
  }, entries);
}
