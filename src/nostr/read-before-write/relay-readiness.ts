import { sortedRelayUrlSet } from "@/lib/relay-url";
import { relayLiveness, relayPool } from "../relay-pool";
import { rateLimitCooldownRemaining } from "../subscriptions/when-to-ask-again";
import type { RelayCoverage, RelayCoverageTracker } from "./read-progress";
import { meetsRelayQuorum } from "./relay-quorum";

/** Each state with its words, in the order in which summaries name them. */
const READINESS_WORDS = [
  ["ready", "ready"],
  ["checking", "checking"],
  ["not-responding", "not responding"],
  ["rate-limited", "rate-limited"],
  ["disconnected", "disconnected"],
  ["authentication-required", "requiring authentication"],
  ["request-rejected", "rejecting the request"],
  ["recovering", "recovering"],
  ["unavailable", "unavailable"],
  ["not-checked", "not checked"],
] as const;

export type RelayReadiness = (typeof READINESS_WORDS)[number][0];

export interface RelayHealth {
  connected: boolean;
  healthy: boolean;
  rateLimitCooldownMs: number;
}

/** What a relay's coverage is worth at the moment: what was read over a connection now lost may be outdated. */
export function classifyRelayReadiness(
  coverage: RelayCoverage | undefined,
  { connected, healthy, rateLimitCooldownMs }: RelayHealth,
): RelayReadiness {
  if (!connected) return "disconnected";
  if (coverage?.phase === "covered") return healthy ? "ready" : "unavailable";
  if (coverage?.reason === "rate-limited" || rateLimitCooldownMs > 0) return "rate-limited";
  if (coverage?.phase === "unavailable") {
    if (coverage.reason === "auth") return "authentication-required";
    if (coverage.reason === "permanent") return "request-rejected";
    return coverage.reason ? "recovering" : "unavailable";
  }
  if (!healthy) return "unavailable";
  if (coverage?.phase === "initial" || coverage?.phase === "catching-up") return "checking";
  return coverage?.phase === "not-responding" ? "not-responding" : "not-checked";
}

/** The same for a relay of the pool. One that is just being connected to isn't disconnected: it may yet answer. */
export function relayReadiness(coverage: RelayCoverageTracker | undefined, relay: string): RelayReadiness {
  const known = coverage?.get(relay);
  const connection = relayPool.relays.get(relay);
  const isConnecting = connection?.ready === true && known?.phase === "initial";
  return classifyRelayReadiness(known, {
    connected: connection?.connected === true || isConnecting,
    healthy: !relayLiveness.unhealthy.includes(relay),
    rateLimitCooldownMs: rateLimitCooldownRemaining(relay),
  });
}

/** Such as "Outbox relays: 2 ready, 1 not responding." */
export function summarizeRelayPhases(label: string, relays: readonly RelayReadiness[]): string {
  if (relays.length === 0) return `${label}: none configured.`;
  const counts = READINESS_WORDS.flatMap(([readiness, word]) => {
    const count = relays.filter((relay) => relay === readiness).length;
    return count > 0 ? `${count} ${word}` : [];
  });
  return `${label}: ${counts.join(", ")}.`;
}

/** By phase, or by the reason why a relay is unavailable. */
const COVERAGE_WORDS: Record<RelayCoverage["phase"] | NonNullable<RelayCoverage["reason"]>, string> = {
  initial: "pending",
  covered: "complete",
  "catching-up": "catching up",
  "not-responding": "timed out",
  unavailable: "unavailable",
  stopped: "stopped",
  "rate-limited": "waiting for rate-limit cooldown",
  auth: "requiring authentication",
  permanent: "rejecting the request",
  transport: "disconnected",
  closed: "recovering after closure",
  error: "recovering after an error",
};

/** Such as "2 complete, 1 not started". */
export function summarizeRelayCoverage(coverage: RelayCoverageTracker, relays: readonly string[]): string {
  const counts = new Map<string, number>();
  for (const relay of relays) {
    const known = coverage.get(relay);
    const word = known ? COVERAGE_WORDS[known.reason ?? known.phase] : "not started";
    counts.set(word, (counts.get(word) ?? 0) + 1);
  }
  return Array.from(counts, ([word, count]) => `${count} ${word}`).join(", ");
}

/** Whether the relay may still answer the query that is running. */
export function isRelayCoveragePending(coverage: RelayCoverageTracker | undefined, relay: string): boolean {
  const phase = coverage?.get(relay)?.phase;
  return phase === undefined || phase === "initial" || phase === "catching-up";
}

/** Whether it is established which relay list a person has, if any. A list at hand settles it. */
export function mailboxDiscoveryStatus(
  coverage: RelayCoverageTracker | undefined,
  lookupRelays: readonly string[],
  hasRelayList: boolean,
): "known" | "checking" | "unavailable" {
  if (hasRelayList) return "known";
  if (!coverage) return "checking";
  const relays = sortedRelayUrlSet(lookupRelays);
  const covered = relays.filter((relay) => coverage.isCovered(relay)).length;
  const pending = relays.filter((relay) => isRelayCoveragePending(coverage, relay)).length;
  if (meetsRelayQuorum(covered, relays.length)) return "known";
  return meetsRelayQuorum(covered + pending, relays.length) ? "checking" : "unavailable";
}

export interface RelayCoverageGroup {
  label: string;
  relays: {
    relay: string;
    phase: RelayCoverage["phase"] | "not-checked";
    reason?: RelayCoverage["reason"];
  }[];
}

export function relayCoverageGroup(
  label: string,
  relays: readonly string[],
  coverage: RelayCoverageTracker | undefined,
): RelayCoverageGroup {
  return {
    label,
    relays: sortedRelayUrlSet(relays).map((relay) => {
      const { phase = "not-checked", reason } = coverage?.get(relay) ?? {};
      return { relay, phase, ...(reason && { reason }) };
    }),
  };
}
