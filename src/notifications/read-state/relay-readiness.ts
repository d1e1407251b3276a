import type { ExplainedAssessment } from "@/lib/wait-until";
import { ownListsProgress } from "@/nostr/read-before-write/own-lists-read-progress";
import {
  canCreateNotificationKey,
  canReadNotificationState,
  type WriterQuorum,
} from "@/nostr/read-before-write/relay-quorum";
import { standingOf } from "@/nostr/read-before-write/relay-standings";
import { assessWriterRelays, type WriterRelays } from "@/nostr/read-before-write/writer-relays";
import type { RelayProgress } from "@/nostr/subscriptions/relay-progress";
import type { CheckedRelays, NotificationSyncStatus } from "./sync-status";

// "There is none" only holds once enough relays have said so: of the shared key, and of a newer state.

function assessProgress(
  relays: WriterRelays,
  progress: RelayProgress,
  rule: WriterQuorum,
): ExplainedAssessment {
  const ready = (list: readonly string[]) =>
    `${list.filter(progress.isUpToDate).length}/${list.length} ready.`;
  return {
    ...assessWriterRelays(relays, progress, rule),
    summary: `Outbox relays: ${ready(relays.outboxes)} Backup relays: ${ready(relays.fallbacks)}`,
  };
}

/** Whether what the relays hold of the key and the state is known. */
export function assessStateReadable(relays: WriterRelays, progress: RelayProgress): ExplainedAssessment {
  if (relays.mailboxDiscovery === "known") return assessProgress(relays, progress, canReadNotificationState);
  const possible = relays.mailboxDiscovery === "checking";
  return {
    met: false,
    possible,
    summary: possible
      ? "Mailbox discovery is still checking the configured user-index relays."
      : "Mailbox discovery could not confirm whether you have configured outbox relays.",
  };
}

/** Whether it is certain that no device has made a key yet. */
export function assessKeyCreatable(relays: WriterRelays, progress: RelayProgress): ExplainedAssessment {
  if (relays.hasRelayList) {
    const assessment = assessProgress(relays, progress, canCreateNotificationKey);
    return {
      ...assessment,
      summary: `Creating the key needs every outbox relay checked. ${assessment.summary}`,
    };
  }
  const possible = relays.mailboxDiscovery === "checking";
  return {
    met: false,
    possible,
    summary: possible
      ? "Mailbox discovery is still looking for your relay list."
      : "No relay list (kind 10002) was found for your account. Publish your relay list in settings before a shared notification key can be created.",
  };
}

/** The relays that are waited for, and how far each has been read. */
export function checkedRelays(
  pubkey: string,
  { outboxes, fallbacks, lookups, mailboxDiscovery }: WriterRelays,
  progress: RelayProgress,
): CheckedRelays[] {
  const group = (label: string, relays: readonly string[], told: RelayProgress | undefined) => ({
    label,
    relays: relays.map((relay) => ({ relay, standing: standingOf(told?.get(relay)) })),
  });
  return [
    ...(mailboxDiscovery === "known"
      ? []
      : [group("User-index relays", lookups, ownListsProgress.get(pubkey))]),
    group("Outbox relays", outboxes, progress),
    group("Backup relays", fallbacks, progress),
  ];
}

/** What people read while relays are waited for, to look for the key or the state ("check"), or to make a key. */
export function notificationSyncWaitingStatus(
  stage: NotificationSyncStatus["stage"],
  { possible, summary }: ExplainedAssessment,
  mode: "check" | "create",
): Pick<NotificationSyncStatus, "status" | "stage" | "message"> {
  const checking =
    mode === "create"
      ? "Checking relay coverage before creating the shared notification key."
      : `Checking the encrypted notification ${stage}.`;
  const paused =
    mode === "create"
      ? "The shared notification key cannot be created safely yet."
      : "Cross-device notification state cannot be checked safely yet.";
  return {
    status: possible ? "checking" : "paused",
    stage,
    message: `${possible ? checking : paused} ${summary}`,
  };
}
