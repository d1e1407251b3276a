import type { RelayCoverageGroup } from "@/nostr/read-before-write/relay-readiness";

/** How far the read state of this device is one with that of the others. */
export interface NotificationSyncStatus {
  status: "checking" | "ready" | "paused";
  /** Whether it is about the key that the devices share, or about the state itself. */
  stage: "envelope" | "state";
  /** For the person to read. */
  message: string;
  /** Something was changed here that the others don't know yet. */
  pendingChanges: boolean;
  /** While relays are waited for: how far each has been read. */
  relayCoverage?: readonly RelayCoverageGroup[];
}
