import type { DBSchema, IDBPDatabase } from "idb";
import { openObjectDatabase } from "@/device/object-database";
import { RecentMap } from "@/lib/recent-map";
import type { NotificationReadState } from "../read-state/read-state";

// The read states that somebody had on this device, so that an earlier one can be brought back.

export type SnapshotSource =
  | "Loaded local cache"
  | "Local projection"
  | "Produced version"
  | "Downloaded version"
  | "Other window version"
  | "Cached version"
  | "Before manual restore";

export interface NotificationSnapshot {
  /** Rises with every snapshot. */
  id: number;
  pubkey: string;
  state: NotificationReadState;
  source: SnapshotSource;
  /** The signed version that it came from or went into. */
  eventId?: string;
  /** In milliseconds. */
  recordedAt: number;
  /** When the signed version was made, in unix seconds. */
  createdAt?: number;
  windowId: string;
}

interface HistorySchema extends DBSchema {
  snapshots: { key: number; value: NotificationSnapshot; indexes: { pubkey: string } };
}

/** Tells this window from the others of the browser. */
export const WINDOW_ID = crypto.randomUUID();

export function openNotificationHistoryDb(): Promise<IDBPDatabase<HistorySchema>> {
  return openObjectDatabase<HistorySchema>({
    name: "brambleport-notification-history",
    version: 1,
    upgrade(database) {
      database
        .createObjectStore("snapshots", { keyPath: "id", autoIncrement: true })
        .createIndex("pubkey", "pubkey");
    },
    blockedMessage: "Notification history database is blocked by another window.",
  });
}

async function withHistory<T>(use: (database: IDBPDatabase<HistorySchema>) => Promise<T>): Promise<T> {
  const database = await openNotificationHistoryDb();
  try {
    return await use(database);
  } finally {
    database.close();
  }
}

// Reading

/** States of long lists take up 40 KB each: all at once would hold the page for seconds. */
const READ_AT_A_TIME = 25;

/** Newest first. */
export function readNotificationHistory(pubkey: string): Promise<NotificationSnapshot[]> {
  return withHistory(async (database) => {
    const { store } = database.transaction("snapshots");
    const snapshots: NotificationSnapshot[] = [];
    let next = await store.getAll(null, READ_AT_A_TIME);
    for (let last = next.at(-1); last; last = next.at(-1)) {
      snapshots.push(...next.filter((snapshot) => snapshot.pubkey === pubkey));
      next = await store.getAll(IDBKeyRange.lowerBound(last.id, true), READ_AT_A_TIME);
    }
    return snapshots.reverse();
  });
}

const NOTIFICATION_HISTORY_CHANGE_EVENT = "notification-history-change";
const historyChangeKey = (pubkey: string) => `notifications_history_change:${pubkey}`;

/** Hears of changes by any window. Returns what ends that. */
export function onNotificationHistoryChange(pubkey: string, callback: () => void): () => void {
  const changedHere = (event: Event) => {
    if (event instanceof CustomEvent && event.detail === pubkey) callback();
  };
  const changedElsewhere = ({ key }: StorageEvent) => {
    if (key === historyChangeKey(pubkey)) callback();
  };
  window.addEventListener(NOTIFICATION_HISTORY_CHANGE_EVENT, changedHere);
  window.addEventListener("storage", changedElsewhere);
  return () => {
    window.removeEventListener(NOTIFICATION_HISTORY_CHANGE_EVENT, changedHere);
    window.removeEventListener("storage", changedElsewhere);
  };
}

function tellHistoryChange(pubkey: string): void {
  window.dispatchEvent(new CustomEvent(NOTIFICATION_HISTORY_CHANGE_EVENT, { detail: pubkey }));
  try {
    localStorage.setItem(historyChangeKey(pubkey), crypto.randomUUID());
  } catch {
    // Other windows then hear of it with the next change.
  }
}

// Writing

/** The signed versions that this window has recorded. */
const recordedVersions = new RecentMap<string>(200);

/**
 * Keeps the state, unless it is what was kept last. Says whether it is kept; a failure must not get in the way of
 * whoever reads or marks notifications.
 */
export async function recordNotificationSnapshot(
  pubkey: string,
  state: NotificationReadState,
  source: SnapshotSource,
  eventId?: string,
  { recordedAt = Date.now(), createdAt }: { recordedAt?: number; createdAt?: number } = {},
): Promise<boolean> {
  const text = JSON.stringify(state);
  const version = eventId && [pubkey, source, eventId].join();
  if (version && recordedVersions.get(version) === text) return true;
  const snapshot: Omit<NotificationSnapshot, "id"> = {
    pubkey,
    state: structuredClone(state),
    source,
    ...(eventId && { eventId }),
    recordedAt,
    ...(createdAt !== undefined && { createdAt }),
    windowId: WINDOW_ID,
  };
  try {
    const isNew = await withHistory(async (database) => {
      const { store, done } = database.transaction("snapshots", "readwrite");
      let latest = version ? null : await store.index("pubkey").openCursor(pubkey, "prev");
      while (latest?.value.eventId !== undefined) latest = await latest.continue();
      // Every page that opens loads the state and shows it: that would soon push out all earlier ones.
      const isCovered = latest?.value.source === source || source !== "Before manual restore";
      const isKnown = isCovered && latest && JSON.stringify(latest.value.state) === text;
      // The store gives it its id.
      if (!isKnown) await store.add(snapshot as NotificationSnapshot);
      await done;
      return !isKnown;
    });
    if (version) recordedVersions.set(version, text);
    if (isNew) {
      tellHistoryChange(pubkey);
      planTidying(pubkey);
    }
    return true;
  } catch (error) {
    console.warn("Notification recovery snapshot could not be saved", error);
    return false;
  }
}

// Making room

const TIDYING_DELAY_MS = 60_000;
const planned = new Set<string>();

/** Looking through the whole history takes too long to do it with every click. */
function planTidying(pubkey: string): void {
  if (planned.has(pubkey)) return;
  planned.add(pubkey);
  setTimeout(() => {
    planned.delete(pubkey);
    tidyNotificationHistory(pubkey).catch((error) =>
      console.warn("Notification recovery snapshots could not be tidied up", error),
    );
  }, TIDYING_DELAY_MS);
}

export async function tidyNotificationHistory(pubkey: string): Promise<void> {
  await withHistory(async (database) => {
    const { store, done } = database.transaction("snapshots", "readwrite");
    const snapshots: Omit<NotificationSnapshot, "state">[] = [];
    // One after the other: all states at once would hold the page.
    for await (const { value } of store.index("pubkey").iterate(pubkey)) {
      const { state: _, ...rest } = value;
      snapshots.push(rest);
    }
    const retained = retainedSnapshots(snapshots);
    await Promise.all(snapshots.filter(({ id }) => !retained.has(id)).map(({ id }) => store.delete(id)));
    await done;
  });
}

const MOST_SIGNED_VERSIONS = 100;
const MOST_SNAPSHOTS_PER_VERSION = 12;
const MOST_CHECKPOINTS = 50;
const MOST_RESTORE_BACKUPS = 20;

type Kept = Omit<NotificationSnapshot, "state">;

/** The ids of those to keep; `snapshots` are oldest first. */
function retainedSnapshots(snapshots: readonly Kept[]): ReadonlySet<number> {
  const timeOf = ({ createdAt, recordedAt }: Kept) => createdAt ?? recordedAt / 1000;
  const signed = snapshots.filter(({ eventId }) => eventId !== undefined);
  const newestFirst = signed.toSorted((a, b) => timeOf(b) - timeOf(a));
  const versions = [...new Set(newestFirst.map(({ eventId }) => eventId))].slice(0, MOST_SIGNED_VERSIONS);
  const ofVersions = versions.flatMap((version) => {
    const ofVersion = signed.filter(({ eventId }) => eventId === version);
    const produced = ofVersion.find(({ source }) => source === "Produced version");
    return [...(produced ? [produced] : []), ...ofVersion.slice(-MOST_SNAPSHOTS_PER_VERSION)];
  });
  const local = snapshots.filter(({ eventId }) => eventId === undefined);
  const isBackup = ({ source }: Kept) => source === "Before manual restore";
  const checkpoints = local.filter((snapshot) => !isBackup(snapshot)).slice(-MOST_CHECKPOINTS);
  const backups = local.filter(isBackup).slice(-MOST_RESTORE_BACKUPS);
  return new Set([...ofVersions, ...checkpoints, ...backups].map(({ id }) => id));
}
