/*
 * Keeps the outbox in IndexedDB, one record per event id, so that the queue outlives the page.
 * Loading, saving and deleting all go through the same shared opener, and saving turns a browser's
 * storage error into advice for the person at the screen.
 */
import type { DBSchema } from "idb";
import { sharedObjectDatabase } from "@/device/object-database";
import type { OutboxItem } from "./outbox-item";

const OUTBOX_DB_NAME = "brambleport-outbox";
const OUTBOX_DB_VERSION = 6;
const OUTBOX_STORE_NAME = "outbox";

const NOT_KEPT =
  "This device can't keep it until relays have it. Free some space, or let this site store data, then try again.";

interface OutboxSchema extends DBSchema {
  [OUTBOX_STORE_NAME]: { key: string; value: OutboxItem };
}

const openOutbox = sharedObjectDatabase<OutboxSchema>({
  name: OUTBOX_DB_NAME,
  version: OUTBOX_DB_VERSION,
  upgrade(database) {
    // Items of another version can't be read: the queue starts anew.
    if (database.objectStoreNames.contains(OUTBOX_STORE_NAME)) database.deleteObjectStore(OUTBOX_STORE_NAME);
    database.createObjectStore(OUTBOX_STORE_NAME, { keyPath: "id" });
  },
});

export async function loadOutboxItems(): Promise<OutboxItem[]> {
  return (await openOutbox()).getAll(OUTBOX_STORE_NAME);
}

/**
 * `resolving` is true only of the page that does the lookup, so it is taken off before the item is
 * stored.
 */
export async function saveOutboxItem({ resolving: _, ...item }: OutboxItem): Promise<void> {
  try {
    const transaction = (await openOutbox()).transaction(OUTBOX_STORE_NAME, "readwrite");
    transaction.store.put(item).catch(() => {}); // its failure ends the transaction, which reports it
    // Waits for the commit, as a put that succeeded can still be undone when its transaction
    // aborts.
    await transaction.done.catch(() => {
      throw transaction.error ?? new Error("Outbox write aborted");
    });
  } catch (error) {
    // Browsers say only "Access is denied" or "The quota has been exceeded".
    if (!(error instanceof DOMException)) throw error;
    throw new Error(NOT_KEPT, { cause: error });
  }
}

export async function deleteOutboxItem(id: string): Promise<void> {
  await (await openOutbox()).delete(OUTBOX_STORE_NAME, id);
}
