/*
 * Passes each stored read state of one person through a rewrite function and writes back those
 * that came out different, one after another.
 */
import { openNotificationHistoryDb } from "./version-history";

/** Changes every read state of a person that the device remembers, as JSON. */
export async function rewriteNotificationHistory(
  pubkey: string,
  rewrite: (state: string) => Promise<string>,
): Promise<void> {
  const database = await openNotificationHistoryDb();
  try {
    for (const id of await database.getAllKeysFromIndex("snapshots", "pubkey", pubkey)) {
      const snapshot = await database.get("snapshots", id);
      // The keys were listed beforehand, so a record may have been deleted by now.
      if (!snapshot) continue;
      const before = JSON.stringify(snapshot.state);
      const after = await rewrite(before);
      if (after !== before) await database.put("snapshots", { ...snapshot, state: JSON.parse(after) });
    }
  } finally {
    database.close();
  }
}
