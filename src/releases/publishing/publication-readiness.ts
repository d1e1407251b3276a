import { type BehaviorSubject, merge, skip } from "rxjs";
import { type Assessment, waitUntil } from "@/lib/wait-until";
import { isPublicationCoverageReady } from "@/nostr/read-before-write/relay-quorum";
import { summarizeProgress } from "@/nostr/read-before-write/relay-readiness";
import { PATIENCE_MS, type RelayProgress } from "@/nostr/subscriptions/relay-progress";

/** The relays that know what somebody has published of their software. */
export interface SoftwarePublicationScope {
  /** Where the publisher writes; none while their relay list isn't known. */
  readonly outboxes: readonly string[];
  readonly fallbacks: readonly string[];
  /** Where software is looked for besides: the fallbacks among them. */
  readonly distributionRelays: readonly string[];
  readonly relays: readonly string[];
  /** Whether it is established where the publisher writes. */
  readonly mailboxDiscovery: "known" | "checking" | "unavailable";
}

export interface SoftwarePublicationAssessment extends Assessment {
  readonly summary: string;
}

/** Whether enough of the relays have been read to tell what the publisher has, and what is missing otherwise. */
export function assessSoftwarePublicationCoverage(
  { outboxes, fallbacks, distributionRelays, mailboxDiscovery }: SoftwarePublicationScope,
  progress: RelayProgress,
): SoftwarePublicationAssessment {
  if (mailboxDiscovery === "checking") {
    const summary = "mailbox discovery is still checking user-index relays";
    return { met: false, possible: true, summary };
  }
  if (mailboxDiscovery === "unavailable") {
    const summary = "mailbox discovery could not confirm the publisher's outbox frontier";
    return { met: false, possible: false, summary };
  }
  const isReadyCounting = (counts: (relay: string) => boolean) =>
    isPublicationCoverageReady(
      outboxes.filter(counts).length,
      outboxes.length,
      fallbacks.filter(counts).length,
      fallbacks.length,
      distributionRelays.filter(counts).length,
    );
  if (isReadyCounting(progress.isUpToDate)) return { met: true, possible: true, summary: "ready" };
  const summaryOf = (relays: readonly string[]) => summarizeProgress(progress, relays) || "none configured";
  return {
    met: false,
    possible: isReadyCounting((relay) => progress.isUpToDate(relay) || progress.mayBeUpToDateSoon(relay)),
    summary: `outboxes: ${summaryOf(outboxes)}; distribution relays: ${summaryOf(distributionRelays)}`,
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
    assess: (scope) => assessSoftwarePublicationCoverage(scope, progress),
    changes: () => merge(progress.changes$, scope$.pipe(skip(1))),
    error: ({ summary }) =>
      new Error(
        `Software publication checks are not ready (${summary}). Please check those relays and try again.`,
      ),
  });
}
