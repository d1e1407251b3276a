import {
  DEFAULT_NOTIFICATION_READ_STATE,
  isValidNotificationReadState,
  mergeReadStates,
  type NotificationReadState,
  readStatePatch,
  shortestPatchStates,
} from "./read-state";

// Changes that no published version holds yet. They lie in the storage, where they outlive the page and all windows see
// them. Making one a second time changes nothing, so it may go a little late.

export interface PendingNotificationChange {
  id: string;
  /** In milliseconds. */
  changedAt: number;
  /** It sets the state as a whole. */
  replace: boolean;
  /** Higher than that of all changes known when it was made. */
  order: number;
  before: NotificationReadState;
  after: NotificationReadState;
}

export const pendingChangeKeyPrefix = (pubkey: string) => `notifications_pending:${pubkey}:`;

function parseChange(id: string, text: string): PendingNotificationChange | undefined {
  try {
    const change: Partial<Record<keyof PendingNotificationChange, unknown>> | null = JSON.parse(text);
    const { changedAt, order, replace = false, before, after } = change ?? {};
    return change?.id === id &&
      Number.isFinite(changedAt) &&
      Number.isSafeInteger(order) &&
      typeof replace === "boolean" &&
      isValidNotificationReadState(before) &&
      isValidNotificationReadState(after)
      ? { id, changedAt: Number(changedAt), replace, order: Number(order), before, after }
      : undefined;
  } catch {
    return undefined;
  }
}

/** In the order in which they were made; what can't be read is left alone. */
export function readPendingNotificationChanges(
  storage: Storage,
  pubkey: string,
): PendingNotificationChange[] {
  const prefix = pendingChangeKeyPrefix(pubkey);
  const keys = Array.from({ length: storage.length }, (_, i) => storage.key(i) ?? "");
  return keys
    .filter((key) => key.startsWith(prefix))
    .flatMap((key) => parseChange(key.slice(prefix.length), storage.getItem(key) ?? "") ?? [])
    .sort((a, b) => a.order - b.order || (a.id < b.id ? -1 : 1));
}

/** By the clock, which all windows share. */
export function lastChange(
  changes: readonly PendingNotificationChange[],
): PendingNotificationChange | undefined {
  return changes.toSorted((a, b) => a.changedAt - b.changedAt || (a.id < b.id ? -1 : 1)).at(-1);
}

/** Who has no relays to publish to may collect thousands: from time to time they become one. */
const MOST_SINGLE_CHANGES = 100;

/** Fails when the storage is full. */
export function queueNotificationChange(
  storage: Storage,
  pubkey: string,
  before: NotificationReadState,
  after: NotificationReadState,
  replace: boolean,
): void {
  const known = readPendingNotificationChanges(storage, pubkey);
  if (known.length >= MOST_SINGLE_CHANGES && ![...known, { replace }].some((change) => change.replace)) {
    const none = { ...DEFAULT_NOTIFICATION_READ_STATE };
    store(
      storage,
      pubkey,
      known,
      none,
      readStatePatch(before, after)(applyNotificationChanges(none, known)),
      false,
    );
    removePendingNotificationChanges(storage, pubkey, known);
  } else store(storage, pubkey, known, before, after, replace);
}

function store(
  storage: Storage,
  pubkey: string,
  known: readonly PendingNotificationChange[],
  before: NotificationReadState,
  after: NotificationReadState,
  replace: boolean,
): void {
  const change: PendingNotificationChange = {
    id: crypto.randomUUID(),
    changedAt: Date.now(),
    replace,
    order: Math.max(0, ...known.map(({ order }) => order)) + 1,
    ...(replace ? { before, after } : shortestPatchStates(before, after)),
  };
  storage.setItem(pendingChangeKeyPrefix(pubkey) + change.id, JSON.stringify(change));
}

export function removePendingNotificationChanges(
  storage: Storage,
  pubkey: string,
  changes: readonly PendingNotificationChange[],
): void {
  for (const { id } of changes) storage.removeItem(pendingChangeKeyPrefix(pubkey) + id);
}

/** The state with the changes made on top of it, whatever has become of the one they were first made to. */
export function applyNotificationChanges(
  base: NotificationReadState,
  changes: readonly PendingNotificationChange[],
): NotificationReadState {
  return changes.reduce(
    (state, { replace, before, after }) =>
      replace
        ? mergeReadStates(state, structuredClone(after), () => undefined)
        : readStatePatch(before, after)(state),
    base,
  );
}
