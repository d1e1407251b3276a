import { forgetWithAccount } from "@/device/account-data";
import { localCacheRequest } from "@/device/local-event-cache";
import { secretStorage } from "@/device/secret-storage";
import { notificationKeyStorageKey } from "./notification-key-storage";

forgetWithAccount((pubkey) => {
  void secretStorage.remove(notificationKeyStorageKey(pubkey)).catch(() => {});
  forgetPrivateMarks(pubkey).catch(() => {}); // where storage is blocked, nothing lies in it
});

/** What somebody has read and archived is there again when they come back, except in private repositories. */
async function forgetPrivateMarks(pubkey: string): Promise<void> {
  const withoutPrivate = withoutPrivateIds();
  const marks = new RegExp(`^notifications_(state|timestamps|pending):${pubkey}`);
  for (const key of Object.keys(localStorage).filter((name) => marks.test(name))) {
    const before = localStorage.getItem(key) ?? "";
    const after = await withoutPrivate(before);
    if (localStorage.getItem(key) === before) localStorage.setItem(key, after);
  }
  const { rewriteNotificationHistory } = await import("../versions/rewrite-history");
  await rewriteNotificationHistory(pubkey, withoutPrivate);
}

/** Takes out of JSON texts the events that the device doesn't hold, as lists or keys name them: private ones are never kept. */
function withoutPrivateIds(): (json: string) => Promise<string> {
  const isHeld = new Map<string, boolean>();
  return async (json) => {
    const named = json.match(/\b[0-9a-f]{64}\b/g) ?? [];
    const ids = named.filter((id) => !isHeld.has(id));
    for (const id of ids) isHeld.set(id, false);
    const held = ids.length > 0 ? await localCacheRequest([{ ids }]).catch(() => []) : [];
    for (const { id } of held) isHeld.set(id, true);
    const withoutOthers = (key: string, value: unknown) => {
      if (isHeld.get(key) === false) return undefined;
      return Array.isArray(value) ? value.filter((entry) => isHeld.get(entry) !== false) : value;
    };
    return named.length > 0 ? JSON.stringify(JSON.parse(json, withoutOthers)) : json;
  };
}
