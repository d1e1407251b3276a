import type { NostrEvent } from "applesauce-core/helpers/event";
import { addEventsToLocalCache } from "@/device/local-event-cache";
import { inOrderAcrossWindows } from "@/lib/in-order";
import { eventStore } from "../event-store";
import { fetchStoredReplaceable } from "../loaders/stored-replaceable";

// Lists, announcements and settings are written whole each time. Who starts from an older version drops what other
// devices have added since, or what was pressed just before.

interface ReplaceableAddress {
  readonly kind: number;
  readonly pubkey: string;
  readonly identifier?: string;
}

interface VersionCheck {
  readonly address: ReplaceableAddress;
  /** Finds the version to start from, where others write the same under addresses of their own. */
  readonly current?: () => NostrEvent | undefined;
  /**
   * The version an edit began with, null when there was none, and what to say when it is another one by now. Left out,
   * any version may be replaced.
   */
  readonly expected?: { readonly id: string | null; readonly otherwise: string } | undefined;
  /** Waits until enough relays have told their newest version, and fails if too few do. */
  readonly enough: () => Promise<unknown>;
  /** The same for deletions of a version, where relays are asked for these by its id. */
  readonly enoughDeletions?: (version: NostrEvent | undefined) => Promise<unknown>;
}

/** The version that a new one has to start from, if there is any. */
export async function newestVersion({
  address: { kind, pubkey, identifier },
  current = () => eventStore.getReplaceable(kind, pubkey, identifier),
  expected,
  enough,
  enoughDeletions,
}: VersionCheck): Promise<NostrEvent | undefined> {
  await enough();
  await fetchStoredReplaceable(kind, pubkey, identifier); // another window may have written a newer one
  let version = current();
  let checkedId: string | undefined;
  do {
    checkedId = version?.id;
    await enoughDeletions?.(version);
    version = current();
  } while (version && version.id !== checkedId);
  if (expected && expected.id !== (version?.id ?? null)) throw new Error(expected.otherwise);
  return version;
}

export interface Replacement<Result> extends VersionCheck {
  /** Signs and publishes the next version. It is given the one to replace, if there is any. */
  readonly make: (current: NostrEvent | undefined) => Promise<Result>;
}

/** Replaces an event by a new version, one after the other in all windows of this device. */
export function replaceEvent<Result>({ make, ...check }: Replacement<Result>): Promise<Result> {
  const { kind, pubkey, identifier = "" } = check.address;
  return inOrderAcrossWindows(`replacing ${kind}:${pubkey}:${identifier}`, async () => {
    const result = await make(await newestVersion(check));
    // Another window that waits for its turn starts from what lies on the device.
    const written = eventStore.getReplaceable(kind, pubkey, identifier);
    if (written) await addEventsToLocalCache([written]);
    return result;
  });
}
