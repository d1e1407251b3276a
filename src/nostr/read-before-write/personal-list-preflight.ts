/*
 * Makes the rewriting of a person's replaceable lists depend on enough relays having told what
 * they hold. runPersonalListPreflight hands replaceEvent two waits and the write itself. Both
 * waits watch shared progress (ownListsProgress, ownDeletionsProgress) through waitUntil, and
 * assessLists turns that progress into met, still possible or hopeless, with the words for the
 * error. The deletion wait also compares eventStore with the version it was given, so a list that
 * changes meanwhile stops the save.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import {
  DELETABLE_PERSONAL_LIST_KINDS,
  PERSONAL_REPLACEABLE_KINDS,
  personalListName,
  RELAY_LIST_KIND,
} from "@/events/event-kinds";
import { without } from "@/lib/sets";
import { type ExplainedAssessment, waitUntil } from "@/lib/wait-until";
import { eventStore } from "../event-store";
import { PATIENCE_MS, type RelayProgress } from "../subscriptions/relay-progress";
import { type DeletionsRead, ownDeletionsProgress, ownListsProgress } from "./own-lists-read-progress";
import {
  hasPreflightQuorum,
  PREFLIGHT_MIN_LOOKUP_RELAYS,
  PREFLIGHT_MIN_OUTBOX_RELAYS,
  PREFLIGHT_MIN_OUTBOX_SHARE,
} from "./relay-quorum";
import { type RelayStanding, standingOf, summarizeStandings } from "./relay-standings";
import { replaceEvent } from "./replace-event";
import { mailboxDiscoveryStatus, type WriterRelays, writerRelaysOf } from "./writer-relays";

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

/** Lets a personal list be rewritten once enough relays have shown their latest version of it. */
export async function runPersonalListPreflight<Result>(
  { kind, pubkey, isActive, expectedEventId }: PersonalListPreflight,
  write: PersonalListWrite<Result>,
): Promise<Result> {
  if (!PERSONAL_REPLACEABLE_KINDS.includes(kind)) {
    throw new Error(`Cannot use personal replaceable preflight for uncovered kind:${kind}.`);
  }
  const otherwise = `Your ${personalListName(kind)} changed after you began editing. Review the latest value before saving.`;
  return replaceEvent({
    address: { kind, pubkey },
    expected: expectedEventId === undefined ? undefined : { id: expectedEventId, otherwise },
    enough: () => waitForLists(kind, pubkey),
    enoughDeletions: async (list) => {
      // Other kinds pass at once. Without a list the id is undefined, and waitForDeletions then
      // expects a query that has no candidate of this kind.
      if (DELETABLE_PERSONAL_LIST_KINDS.includes(kind)) await waitForDeletions(kind, pubkey, list?.id);
    },
    make: (current) => {
      // Asked when make is called, not on entry: the account can be switched during the waits, and
      // the write would then be for somebody who no longer signs.
      if (!isActive()) throw new Error("The active account changed. Please try again.");
      return write(current);
    },
  });
}

async function waitForLists(kind: number, pubkey: string): Promise<void> {
  // Taken before the wait, to tell progress that was never there from progress that went away. The
  // first is judged as if no relay had answered; the second keeps the wait going until new
  // progress appears.
  const wasRead = ownListsProgress.get(pubkey) !== undefined;
  await waitUntil({
    timeoutMs: PATIENCE_MS,
    getSnapshot: () => ownListsProgress.get(pubkey),
    assess: (progress) =>
      progress || !wasRead
        ? assessLists(progress, writerRelaysOf(pubkey), kind, "query coverage")
        : waiting("Relay coverage is moving to the replacement identity owner."),
    changes: () => ownListsProgress.changes$,
    error: ({ summary }) => new Error(summary),
  }).catch((error: unknown) => {
    // Somebody whose own relays are gone for good must be able to name others: the lookup relays have the list, too.
    const elsewhere = { ...writerRelaysOf(pubkey), outboxes: [] };
    // With outboxes emptied, assessLists takes its branch for a person without outbox relays and
    // asks only for enough lookup relays. Just met is used, so the wording argument can be empty.
    const isToldElsewhere =
      kind === RELAY_LIST_KIND && assessLists(ownListsProgress.get(pubkey), elsewhere, kind, "").met;
    if (!isToldElsewhere) throw error;
  });
}

/** Waits for the deletion query that looks for this very version. */
async function waitForDeletions(kind: number, pubkey: string, eventId: string | undefined): Promise<void> {
  const name = personalListName(kind);
  // The query fits if it asked about eventId, or about nothing when there is no list. It also fits
  // when eventId was given but candidate and stored event are both gone: waiting for that id again
  // would only run into the timeout.
  const looksForIt = ({ candidateIds }: DeletionsRead) => {
    const candidate = candidateIds.get(kind);
    const wasDeleted = candidate === undefined && !eventStore.hasReplaceable(kind, pubkey);
    return candidate === eventId || (eventId !== undefined && wasDeleted);
  };
  await waitUntil({
    timeoutMs: DELETION_CHECK_TIMEOUT_MS,
    getSnapshot: () => ownDeletionsProgress.get(pubkey),
    assess: (deletions) =>
      deletions && looksForIt(deletions)
        ? assessLists(deletions.progress, writerRelaysOf(pubkey), kind, "deletion-query coverage")
        : waiting(`Deletion checks for your ${name} did not settle in time. Please try again shortly.`),
    changes: () => ownDeletionsProgress.changes$,
    error: ({ summary }) => new Error(summary),
  });
  // Read again after the wait, since another version may have arrived by now. Having no event at
  // all passes, which lets the deleted case above through.
  const latest = eventStore.getReplaceable(kind, pubkey);
  if (latest && latest.id !== eventId) {
    throw new Error(
      `Your ${name} changed while its deletion evidence was checked. Please review the latest value and try again.`,
    );
  }
}

const waiting = (summary: string): ExplainedAssessment => ({ met: false, possible: true, summary });

/** A connection that was just lost, as when a phone wakes up, is back within seconds. */
const ANSWERING_SOON: RelayStanding[] = ["not asked", "asking", "lost", "closed", "error"];

function assessLists(
  progress: RelayProgress | undefined,
  { outboxes, ...others }: WriterRelays,
  kind: number,
  what: string,
): ExplainedAssessment {
  const name = personalListName(kind);
  const refused = (summary: string, possible = false): ExplainedAssessment => ({
    met: false,
    possible,
    summary,
  });
  // Comes before the quorum, so answers gathered earlier don't count while offline. Only an
  // explicit false counts; a runtime without navigator goes on.
  if (typeof navigator !== "undefined" && navigator.onLine === false) {
    return refused("You appear to be offline. Please check your internet connection and try again.");
  }
  // A relay in both lists counts as an outbox relay only; otherwise a single relay could serve as
  // its own backup.
  const lookups = without(others.lookups, outboxes);
  const outboxStates = outboxes.map((relay) => standingOf(progress?.get(relay)));
  const lookupStates = lookups.map((relay) => standingOf(progress?.get(relay)));
  const count = (states: RelayStanding[], ...among: RelayStanding[]) =>
    states.filter((state) => among.includes(state)).length;
  const [ready, readyLookups] = [count(outboxStates, "told"), count(lookupStates, "told")];
  // Asks whether the quorum would hold if relays in these states answered too; without arguments
  // it judges what is there now. With four outbox relays, one told, one asking and two silent, the
  // count now is 1 and fails without lookup relays, while "asking" makes it 2 of 4, which is
  // enough.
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
  // hasPreflightQuorum refuses zero covered outbox relays whatever the lookup relays say, so this
  // case needs a rule of its own: two of three lookup relays that told are enough here.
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
    const mayTurnUp = mailboxDiscoveryStatus(progress, lookups, false) === "checking";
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
  // Only ready === 2 with five or more outbox relays gets here: three would have met the quorum,
  // and so would 2 of 4. 2 of 5 is a share of 0.4, short of 0.5.
  return refused(
    `Connection is not stable enough to safely update your ${name}. Only ${ready} of ${total} outbox relay(s) have current ${what} (need at least ${PREFLIGHT_MIN_OUTBOX_RELAYS} or ${PREFLIGHT_MIN_OUTBOX_SHARE * 100}%). ${details}`,
    possible,
  );
}
