import type { EventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "applesauce-core/helpers/event";
import type { Filter } from "applesauce-core/helpers/filter";
import type { RelayPool } from "applesauce-relay";
import type { ISigner } from "applesauce-signers";
import { filter, fromEvent, map, type Observable } from "rxjs";
import { localCacheRequest } from "@/device/local-event-cache";
import { type SecretStorage, secretStorage } from "@/device/secret-storage";
import { accounts } from "@/identity/accounts/accounts";
import { inOrderAcrossWindows } from "@/lib/in-order";
import { eventStore } from "@/nostr/event-store";
import { outboxStore } from "@/nostr/outbox/outbox";
import { relayPool } from "@/nostr/relay-pool";

/** What the synchronisation uses of the device that it runs on. Tests run several devices side by side. */
export interface SyncDevice {
  store: EventStore;
  pool: RelayPool;
  storage: Storage;
  /** The keys that other windows change in the storage. */
  changesOfOtherWindows$: Observable<string>;
  inOrderAcrossWindows: typeof inOrderAcrossWindows;
  secrets: SecretStorage;
  /** Fails when the person is no longer the one who is signed in. */
  activeSignerFor: (pubkey: string) => ISigner;
  readCache: (filters: Filter[]) => Promise<NostrEvent[]>;
  /** Done when the event is stored for the person's relays; it reaches them whatever becomes of the page. */
  publish: (event: NostrEvent, pubkey: string) => Promise<void>;
}

function activeSignerFor(pubkey: string): ISigner {
  const { active } = accounts;
  if (active?.pubkey !== pubkey) throw new Error("The active notification account changed");
  return active;
}

/** Where people have blocked the data of websites, nothing is there and nothing can be kept. */
const blockedStorage: Storage = {
  length: 0,
  key: () => null,
  getItem: () => null,
  setItem: () => {
    throw new Error("This browser keeps no data of websites.");
  },
  removeItem: () => {},
  clear: () => {},
};

function storageOfPage(): Storage {
  try {
    return localStorage;
  } catch {
    return blockedStorage;
  }
}

/** Only to be asked for in a page: elsewhere there are no other windows. */
export function thisDevice(): SyncDevice {
  return {
    store: eventStore,
    pool: relayPool,
    storage: storageOfPage(),
    changesOfOtherWindows$: fromEvent<StorageEvent>(window, "storage").pipe(
      map(({ key }) => key),
      filter((key) => key !== null),
    ),
    inOrderAcrossWindows,
    secrets: secretStorage,
    activeSignerFor,
    readCache: localCacheRequest,
    publish: (event, pubkey) =>
      outboxStore.publish(event, [`outbox:${pubkey}`, "fallback-relays"], { hidden: true }),
  };
}
