import { localCacheRequest } from "@/device/local-event-cache";
import { isDoneWithin } from "@/lib/done-within";
import { eventStore } from "../event-store";

const REPLACEABLE_FETCH_TIMEOUT_MS = 1000;

/** Brings the device's copy into the store when the store has none. Never fails, and never takes long. */
export async function fetchReplaceableIfMissing(
  kind: number,
  pubkey: string,
  identifier?: string,
): Promise<void> {
  if (!eventStore.hasReplaceable(kind, pubkey, identifier)) {
    await fetchStoredReplaceable(kind, pubkey, identifier);
  }
}

/** The same whatever the store has: another window may have written a newer version. */
export async function fetchStoredReplaceable(
  kind: number,
  pubkey: string,
  identifier?: string,
): Promise<void> {
  const filter = {
    kinds: [kind],
    authors: [pubkey],
    ...(identifier !== undefined && { "#d": [identifier] }),
  };
  const reading = localCacheRequest([filter]).catch(() => []);
  if (!(await isDoneWithin(REPLACEABLE_FETCH_TIMEOUT_MS, reading))) return;
  for (const event of await reading) eventStore.add(event);
}
