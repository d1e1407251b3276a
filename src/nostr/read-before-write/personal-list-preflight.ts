import type { NostrEvent } from "applesauce-core/helpers/event";
import { addEventsToLocalCache } from "@/device/local-event-cache";
import { lookupRelaysSetting } from "@/device/settings";
import {
  DELETABLE_PERSONAL_LIST_KINDS,
  PERSONAL_REPLACEABLE_KINDS,
  personalListName,
  RELAY_LIST_KIND,
} from "@/events/event-kinds";
import { inOrderAcrossWindows } from "@/lib/in-order";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import { type Assessment, waitUntil } from "@/lib/wait-until";
import { eventStore } from "../event-store";
import { fetchStoredReplaceable } from "../loaders/current-replaceable";
import { MAILBOX_RELAYS_PER_GROUP, outboxRelaysOf } from "../loaders/find-mailboxes";
import { PATIENCE_MS, type RelayProgress } from "../subscriptions/relay-progress";
import { type DeletionCoverage, deletionCoverage, identityCoverage } from "./own-lists-read-progress";
import {
  hasPreflightQuorum,
  PREFLIGHT_MIN_LOOKUP_RELAYS,
  PREFLIGHT_MIN_OUTBOX_RELAYS,
  PREFLIGHT_MIN_OUTBOX_SHARE,
} from "./relay-quorum";
import {
  mailboxDiscoveryStatus,
  type RelayStanding,
  standingOf,
  summarizeStandings,
} from "./relay-readiness";

/** A second for the deletion query to follow a change of the lists, and the time relays have to answer it. */
const DELETION_CHECK_TIMEOUT_MS = 1000 + PATIENCE_MS;

export interface PersonalListPreflight {
  kind: number;
  pubkey: string;
  /** Whether this is still the account that signs. */
  isActive: () => boolean;
  /** The version an edit began with; null when there was none. Left out, any version may be replaced. */
  expectedEventId?: string | null;
}

/** Publishes the next version; it is given the one to replace, if there is any. */
export type PersonalListWrite<Result> = (current: NostrEvent | undefined) => Promise<Result>;

/**
 * Lets a personal list be rewritten once enough relays have shown their latest version of it. A list is written whole,
 * so a rewrite of an older version would drop what other devices have added, or what was pressed just before.
 */
export async function runPersonalListPreflight<Result>(
  preflight: PersonalListPreflight,
  write: PersonalListWrite<Result>,
): Promise<Result> {
  const { kind, pubkey } = preflight;
  if (!PERSONAL_REPLACEABLE_KINDS.includes(kind)) {
    throw new Error(`Cannot use personal replaceable preflight for uncovered kind:${kind}.`);
  }
  return inOrderAcrossWindows(`list ${kind} of ${pubkey}`, async () => {
    const current = await latestVersion(preflight);
    if (!preflight.isActive()) throw new Error("The active account changed. Please try again.");
    const result = await write(current);
    // Another window that waits for its turn starts from what lies on the device.
    const written = eventStore.getReplaceable(kind, pubkey);
    if (written) await addEventsToLocalCache([written]);
    return result;
  });
}

async function latestVersion({
  kind,
  pubkey,
  expectedEventId,
}: PersonalListPreflight): Promise<NostrEvent | undefined> {
  const name = personalListName(kind);
  const current = () => eventStore.getReplaceable(kind, pubkey);
  // Only these are sent every version: what the others have may be years old.
  const outboxes = () => outboxRelaysOf(pubkey).slice(0, MAILBOX_RELAYS_PER_GROUP);
  const assess = (coverage: RelayProgress | undefined, what: string) =>
    assessCoverage(coverage, outboxes(), kind, what);

  await waitForLists(pubkey, (coverage) => assess(coverage, "query coverage")).catch((error: unknown) => {
    // Somebody whose own relays are gone for good must be able to name others: the lookup relays have the list, too.
    const isToldElsewhere =
      kind === RELAY_LIST_KIND && assessCoverage(identityCoverage.get(pubkey), [], kind, "").met;
    if (!isToldElsewhere) throw error;
  });
  await fetchStoredReplaceable(kind, pubkey);
  if (DELETABLE_PERSONAL_LIST_KINDS.includes(kind)) {
    const checkedId = current()?.id;
    await waitForDeletions(pubkey, kind, checkedId, (coverage) =>
      assess(coverage, "deletion-query coverage"),
    );
    const eventId = current()?.id;
    if (eventId !== undefined && eventId !== checkedId) {
      throw new Error(
        `Your ${name} changed while its deletion evidence was checked. Please review the latest value and try again.`,
      );
    }
  }

  const event = current();
  if (expectedEventId !== undefined && expectedEventId !== (event?.id ?? null)) {
    throw new Error(`Your ${name} changed after you began editing. Review the latest value before saving.`);
  }
  return event;
}

interface Verdict extends Assessment {
  summary: string;
}

async function waitForLists(
  pubkey: string,
  assess: (coverage: RelayProgress | undefined) => Verdict,
): Promise<void> {
  const hadCoverage = identityCoverage.get(pubkey) !== undefined;
  await waitUntil({
    timeoutMs: PATIENCE_MS,
    getSnapshot: () => identityCoverage.get(pubkey),
    assess: (coverage) =>
      coverage || !hadCoverage
        ? assess(coverage)
        : waiting("Relay coverage is moving to the replacement identity owner."),
    changes: () => identityCoverage.changes$,
    error: ({ summary }) => new Error(summary),
  });
}

/** Waits for the deletion query that looks for this very version. */
async function waitForDeletions(
  pubkey: string,
  kind: number,
  eventId: string | undefined,
  assess: (coverage: RelayProgress) => Verdict,
): Promise<void> {
  const looksForIt = ({ candidateIds }: DeletionCoverage) => {
    const candidate = candidateIds.get(kind);
    const wasDeleted = candidate === undefined && !eventStore.hasReplaceable(kind, pubkey);
    return candidate === eventId || (eventId !== undefined && wasDeleted);
  };
  await waitUntil({
    timeoutMs: DELETION_CHECK_TIMEOUT_MS,
    getSnapshot: () => deletionCoverage.get(pubkey),
    assess: (deletions) =>
      deletions && looksForIt(deletions)
        ? assess(deletions.coverage)
        : waiting(
            `Deletion checks for your ${personalListName(kind)} did not settle in time. Please try again shortly.`,
          ),
    changes: () => deletionCoverage.changes$,
    error: ({ summary }) => new Error(summary),
  });
}

const waiting = (summary: string): Verdict => ({ met: false, possible: true, summary });

/** A connection that was just lost, as when a phone wakes up, is back within seconds. */
const ANSWERING_SOON: RelayStanding[] = ["not asked", "asking", "lost", "closed", "error"];

function assessCoverage(
  coverage: RelayProgress | undefined,
  outboxes: readonly string[],
  kind: number,
  what: string,
): Verdict {
  const name = personalListName(kind);
  const refused = (summary: string, possible = false): Verdict => ({ met: false, possible, summary });
  if (typeof navigator !== "undefined" && navigator.onLine === false) {
    return refused("You appear to be offline. Please check your internet connection and try again.");
  }
  const lookups = normalizeRelayUrlList(lookupRelaysSetting.value).filter(
    (relay) => !outboxes.includes(relay),
  );
  const outboxStates = outboxes.map((relay) => standingOf(coverage?.get(relay)));
  const lookupStates = lookups.map((relay) => standingOf(coverage?.get(relay)));
  const count = (states: RelayStanding[], ...among: RelayStanding[]) =>
    states.filter((state) => among.includes(state)).length;
  const [ready, readyLookups] = [count(outboxStates, "told"), count(lookupStates, "told")];
  const isEnoughWith = (...states: RelayStanding[]) =>
    hasPreflightQuorum(
      ready + count(outboxStates, ...states),
      outboxes.length,
      readyLookups + count(lookupStates, ...states),
    );
  if (isEnoughWith()) return { met: true, possible: true, summary: "" };

  const possible = isEnoughWith(...ANSWERING_SOON);
  const details = [
    summarizeStandings("Outbox relays", outboxStates),
    summarizeStandings("Lookup relays", lookupStates),
    isEnoughWith("asking")
      ? "Relay checks are still in progress."
      : "Try again shortly; if this persists, review the relay status.",
  ].join(" ");
  const total = outboxes.length;
  if (total === 0 && kind === RELAY_LIST_KIND) {
    // Nobody could ever begin a relay list if it took one to write it: the lookup relays tell whether there is any.
    const isEnough = (...states: RelayStanding[]) =>
      readyLookups + count(lookupStates, ...states) >= PREFLIGHT_MIN_LOOKUP_RELAYS;
    if (isEnough()) return { met: true, possible: true, summary: "" };
    return refused(
      `Only ${readyLookups} of ${lookups.length} lookup relay(s) could tell whether you have a relay list already (need at least ${PREFLIGHT_MIN_LOOKUP_RELAYS}). ${details}`,
      isEnough(...ANSWERING_SOON),
    );
  }
  if (total === 0) {
    const mayTurnUp = mailboxDiscoveryStatus(coverage, lookups, false) === "checking";
    return refused(
      `Could not find your relay list (NIP-65). Without knowing where you publish, we can't be confident we have your latest ${name}. Please add outbox relays in your relay settings and try again.`,
      mayTurnUp,
    );
  }
  if (ready === 0)
    return refused(`None of your ${total} outbox relay(s) have current ${what}. ${details}`, possible);
  if (ready === 1) {
    return refused(
      `Only 1 of your ${total} outbox relay(s) has current ${what} and only ${readyLookups} of ${lookups.length} lookup relay(s) have current ${what} (need at least ${PREFLIGHT_MIN_LOOKUP_RELAYS} lookup relays as backup). ${details}`,
      possible,
    );
  }
  return refused(
    `Connection is not stable enough to safely update your ${name}. Only ${ready} of ${total} outbox relay(s) have current ${what} (need at least ${PREFLIGHT_MIN_OUTBOX_RELAYS} or ${PREFLIGHT_MIN_OUTBOX_SHARE * 100}%). ${details}`,
    possible,
  );
}
