import { type BehaviorSubject, merge, skip } from "rxjs";
import { ZAPSTORE_RELAY } from "@/device/built-in-services";
import { sortedRelayUrlSet } from "@/lib/relay-url";
import { sortedUnique } from "@/lib/sets";
import { type ExplainedAssessment, waitUntil } from "@/lib/wait-until";
import { hasPublicationQuorum } from "@/nostr/read-before-write/relay-quorum";
import { summarizeProgress } from "@/nostr/read-before-write/relay-standings";
import { assessRelays, type WriterRelays } from "@/nostr/read-before-write/writer-relays";
import { PATIENCE_MS, type RelayProgress } from "@/nostr/subscriptions/relay-progress";

/** The relays that know what somebody has published of their software. */
export interface SoftwarePublicationScope extends WriterRelays {
  /** Where software is looked for besides: the fallbacks among them. */
  readonly distributionRelays: readonly string[];
  readonly relays: readonly string[];
}

export function softwarePublicationScope(
  writer: WriterRelays,
  repositoryRelays: readonly string[],
): SoftwarePublicationScope {
  const { outboxes, fallbacks } = writer;
  const distributionRelays = sortedRelayUrlSet([...fallbacks, ...repositoryRelays, ZAPSTORE_RELAY]).filter(
    (relay) => !outboxes.includes(relay),
  );
  return { ...writer, distributionRelays, relays: sortedUnique([...outboxes, ...distributionRelays]) };
}

/** Whether enough of the relays have been read to tell what the publisher has, and what is missing otherwise. */
export function assessPublicationRelays(
  { outboxes, fallbacks, distributionRelays, mailboxDiscovery }: SoftwarePublicationScope,
  progress: RelayProgress,
): ExplainedAssessment {
  if (mailboxDiscovery === "checking") {
    const summary = "mailbox discovery is still checking user-index relays";
    return { met: false, possible: true, summary };
  }
  if (mailboxDiscovery === "unavailable") {
    const summary = "mailbox discovery could not confirm the publisher's outbox frontier";
    return { met: false, possible: false, summary };
  }
  const assessment = assessRelays(progress, (counts) =>
    hasPublicationQuorum(
      outboxes.filter(counts).length,
      outboxes.length,
      fallbacks.filter(counts).length,
      fallbacks.length,
      distributionRelays.filter(counts).length,
    ),
  );
  const summaryOf = (relays: readonly string[]) => summarizeProgress(progress, relays) || "none configured";
  return {
    ...assessment,
    summary: assessment.met
      ? "ready"
      : `outboxes: ${summaryOf(outboxes)}; distribution relays: ${summaryOf(distributionRelays)}`,
  };
}

/** Waits until enough has been read, as long as that can still happen and no longer than relays have to answer. */
export async function waitForPublicationReadiness(
  scope$: BehaviorSubject<SoftwarePublicationScope>,
  progress: RelayProgress,
): Promise<void> {
  await waitUntil({
    timeoutMs: PATIENCE_MS,
    getSnapshot: () => scope$.value,
    assess: (scope) => assessPublicationRelays(scope, progress),
    changes: () => merge(progress.changes$, scope$.pipe(skip(1))),
    error: ({ summary }) =>
      new Error(
        `Software publication checks are not ready (${summary}). Please check those relays and try again.`,
      ),
  });
}
