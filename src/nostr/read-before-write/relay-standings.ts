/*
 * Turns what is known of relays into short counted phrases. standingOf reduces a relay's progress
 * to one key, and two tables give that key its words: one summary is handed finished standings,
 * the other looks each relay up in a progress map. Both tables are typed over all standings, so a
 * new one doesn't compile until both have words for it.
 */
import { unique } from "@/lib/sets";
import type { OneRelayProgress, Refusal, RelayProgress, RelayState } from "../subscriptions/relay-progress";

/** How a relay stands to a question, of a refusal its kind. */
export type RelayStanding = Exclude<RelayState["state"], "refused"> | Refusal | "not asked";

export function standingOf(relay: OneRelayProgress | undefined): RelayStanding {
  if (!relay) return "not asked";
  return relay.state === "refused" ? relay.refusal : relay.state;
}

/** In the order in which summaries name them. */
const STANDING_WORDS: Record<RelayStanding, string> = {
  told: "ready",
  asking: "checking",
  silent: "not responding",
  "rate-limited": "rate-limited",
  lost: "disconnected",
  auth: "requiring authentication",
  permanent: "rejecting the request",
  closed: "recovering",
  error: "recovering",
  "not asked": "not checked",
};

/** Such as "Outbox relays: 2 ready, 1 not responding." */
export function summarizeStandings(label: string, relays: readonly RelayStanding[]): string {
  if (relays.length === 0) return `${label}: none configured.`;
  const words = relays.map((standing) => STANDING_WORDS[standing]);
  // Words are counted, not standings, as "closed" and "error" share one: a relay of each gives "1
  // ready, 2 recovering" beside a told one. Without unique, "2 recovering" would appear twice.
  const counts = unique(Object.values(STANDING_WORDS)).flatMap((word) => {
    const count = words.filter((other) => other === word).length;
    return count > 0 ? `${count} ${word}` : [];
  });
  return `${label}: ${counts.join(", ")}.`;
}

const PROGRESS_WORDS: Record<RelayStanding, string> = {
  told: "complete",
  asking: "pending",
  silent: "timed out",
  "rate-limited": "waiting for rate-limit cooldown",
  lost: "disconnected",
  auth: "requiring authentication",
  permanent: "rejecting the request",
  closed: "recovering after closure",
  error: "recovering after an error",
  "not asked": "not started",
};

/** Such as "2 complete, 1 not started". */
export function summarizeProgress(progress: RelayProgress, relays: readonly string[]): string {
  const counts = new Map<string, number>();
  for (const relay of relays) {
    const known = progress.get(relay);
    // By its state alone such a relay would count as "pending", though it has told "all" before.
    const isCatchingUp = known?.state === "asking" && known.told === "all";
    const word = isCatchingUp ? "catching up" : PROGRESS_WORDS[standingOf(known)];
    counts.set(word, (counts.get(word) ?? 0) + 1);
  }
  // Words come in the order in which the relays first bring them up, not in the table's. No relays
  // give an empty string.
  return Array.from(counts, ([word, count]) => `${count} ${word}`).join(", ");
}
