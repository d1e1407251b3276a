import type { EventStore } from "applesauce-core/event-store";
import { combineLatest, distinctUntilChanged, map, type Observable, startWith } from "rxjs";
import { extraRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { sortedRelayUrlSet } from "@/lib/relay-url";
import type { Assessment } from "@/lib/wait-until";
import { watchOutboxRelays } from "@/nostr/loaders/find-mailboxes";
import { identityCoverage } from "@/nostr/read-before-write/own-lists-read-progress";
import { canCreateNotificationKey, canReadNotificationState } from "@/nostr/read-before-write/relay-quorum";
import { mailboxDiscoveryStatus, standingOf } from "@/nostr/read-before-write/relay-readiness";
import type { RelayProgress } from "@/nostr/subscriptions/relay-progress";
import type { CheckedRelays, NotificationSyncStatus } from "./sync-status";

// "There is none" only holds once enough relays have said so: of the shared key, and of a newer state.

/** Where a person's devices leave things for each other. All lists are sorted. */
export interface NotificationRelaySets {
  outboxes: readonly string[];
  fallbacks: readonly string[];
  lookups: readonly string[];
  /** Whether it is established where the person publishes. */
  mailboxDiscovery: "known" | "checking" | "unavailable";
  hasMailboxEvent: boolean;
}

export function watchNotificationRelaySets(
  store: EventStore,
  pubkey: string,
): Observable<NotificationRelaySets> {
  return combineLatest([
    watchOutboxRelays(store, pubkey),
    extraRelaysSetting,
    lookupRelaysSetting,
    identityCoverage.changes$.pipe(startWith(undefined)),
  ]).pipe(
    map(([relayList, extraRelays, lookupRelays]): NotificationRelaySets => {
      const outboxes = sortedRelayUrlSet(relayList ?? []);
      const hasMailboxEvent = relayList !== undefined;
      return {
        outboxes,
        fallbacks: sortedRelayUrlSet(extraRelays).filter((relay) => !outboxes.includes(relay)),
        lookups: sortedRelayUrlSet(lookupRelays),
        mailboxDiscovery: mailboxDiscoveryStatus(identityCoverage.get(pubkey), lookupRelays, hasMailboxEvent),
        hasMailboxEvent,
      };
    }),
    distinctUntilChanged((a, b) => JSON.stringify(a) === JSON.stringify(b)),
  );
}

export interface RelayAssessment extends Assessment {
  summary: string;
}

type Rule = typeof canReadNotificationState;

function assessProgress(
  { outboxes, fallbacks }: NotificationRelaySets,
  progress: RelayProgress,
  rule: Rule,
): RelayAssessment {
  const { isUpToDate, mayBeUpToDateSoon } = progress;
  const holds = (counts: (relay: string) => boolean) =>
    rule(outboxes.filter(counts).length, outboxes.length, fallbacks.filter(counts).length, fallbacks.length);
  const ready = (relays: readonly string[]) => `${relays.filter(isUpToDate).length}/${relays.length} ready.`;
  return {
    met: holds(isUpToDate),
    possible: holds((relay) => isUpToDate(relay) || mayBeUpToDateSoon(relay)),
    summary: `Outbox relays: ${ready(outboxes)} Backup relays: ${ready(fallbacks)}`,
  };
}

/** Whether what the relays hold of the key and the state is known. */
export function assessStateReadable(relays: NotificationRelaySets, progress: RelayProgress): RelayAssessment {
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
export function assessKeyCreatable(relays: NotificationRelaySets, progress: RelayProgress): RelayAssessment {
  if (relays.hasMailboxEvent) {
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
  { outboxes, fallbacks, lookups, mailboxDiscovery }: NotificationRelaySets,
  progress: RelayProgress,
): CheckedRelays[] {
  const group = (label: string, relays: readonly string[], told: RelayProgress | undefined) => ({
    label,
    relays: relays.map((relay) => ({ relay, standing: standingOf(told?.get(relay)) })),
  });
  return [
    ...(mailboxDiscovery === "known"
      ? []
      : [group("User-index relays", lookups, identityCoverage.get(pubkey))]),
    group("Outbox relays", outboxes, progress),
    group("Backup relays", fallbacks, progress),
  ];
}

/** What people read while relays are waited for, to look for the key or the state ("check"), or to make a key. */
export function notificationSyncWaitingStatus(
  stage: NotificationSyncStatus["stage"],
  { possible, summary }: RelayAssessment,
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
