import type { RelayStanding } from "@/nostr/read-before-write/relay-standings";

/** Relays without which nothing is written, and how far each has been read. */
export interface CheckedRelays {
  label: string;
  relays: readonly { relay: string; standing: RelayStanding }[];
}

/** How far the read state of this device is one with that of the others. */
export interface NotificationSyncStatus {
  status: "checking" | "ready" | "paused";
  /** Whether it is about the key that the devices share, or about the state itself. */
  stage: "envelope" | "state";
  /** For the person to read. */
  message: string;
  /** Something was changed here that the others don't know yet. */
  pendingChanges: boolean;
  /** Only while relays are waited for. */
  checkedRelays?: readonly CheckedRelays[];
}

/** A sentence, with the reason behind it if the error gives one. */
export function withReason(sentence: string, error: unknown): string {
  return error instanceof Error && error.message ? `${sentence}: ${error.message}` : `${sentence}.`;
}
