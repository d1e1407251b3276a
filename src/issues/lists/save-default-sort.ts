/*
 * Saves a sort order in the replaceable preferences event of an account. saveDefaultSort gives
 * replaceEvent two steps: one waits until enough relays have been read and remembers their state,
 * the other builds, signs and publishes the new version. The second compares the relays with the
 * remembered state before and after signing, so the wait has to come first.
 */
import type { IAccount } from "applesauce-accounts";
import { merge } from "rxjs";
import {
  AppPreferencesEvent,
  type ListSortOption,
  PREFERENCES_D_TAG,
  PreferencesEventFactory,
} from "@/events/app-data/preferences-event";
import { PREFERENCES_KIND } from "@/events/event-kinds";
import { accounts } from "@/identity/accounts/accounts";
import { sameStringList } from "@/lib/sets";
import { type ExplainedAssessment, waitUntil } from "@/lib/wait-until";
import { eventStore } from "@/nostr/event-store";
import { publishEvent } from "@/nostr/publish-event";
import { ownListsProgress } from "@/nostr/read-before-write/own-lists-read-progress";
import { canReadNotificationState } from "@/nostr/read-before-write/relay-quorum";
import { replaceEvent } from "@/nostr/read-before-write/replace-event";
import {
  assessWriterRelays,
  type WriterRelays,
  writerRelaysOf,
} from "@/nostr/read-before-write/writer-relays";
import { PATIENCE_MS, type RelayProgress } from "@/nostr/subscriptions/relay-progress";

/** Where the person's preferences are kept, and how far these relays have been read. */
interface PreferencesRelays extends WriterRelays {
  /**
   * Undefined while no reading is recorded for this account.
   */
  readonly progress: RelayProgress | undefined;
}

/**
 * Each call takes a new snapshot, so that an earlier one can be compared with the present.
 */
const preferencesRelays = (pubkey: string): PreferencesRelays => ({
  ...writerRelaysOf(pubkey),
  progress: ownListsProgress.get(pubkey),
});

/** Whether enough relays have told their latest version: what others keep in the same event must survive. */
function assessPreferencesRelays(relays: PreferencesRelays): ExplainedAssessment {
  // Not being met is no failure by itself: "possible" says whether waiting may still help. It may
  // while the subscription is missing or the mailboxes are being checked.
  const { progress, mailboxDiscovery } = relays;
  if (!progress)
    return { met: false, possible: true, summary: "Waiting for the active account subscription." };
  if (mailboxDiscovery !== "known")
    return {
      met: false,
      possible: mailboxDiscovery === "checking",
      summary: "Your publishing relays could not be established.",
    };
  return {
    ...assessWriterRelays(relays, progress, canReadNotificationState),
    summary: "Not enough relays have answered the preferences query. Check your relay connections and retry.",
  };
}

/**
 * Progress is compared by identity: another progress object counts as a change, whatever it holds.
 */
const isSameFrontier = (a: PreferencesRelays, b: PreferencesRelays) =>
  a.progress === b.progress &&
  sameStringList(a.outboxes, b.outboxes) &&
  sameStringList(a.fallbacks, b.fallbacks);

/** Makes this the order of all lists of the account, on all its devices. Nothing is published on a guess. */
export async function saveDefaultSort(account: IAccount, sort: ListSortOption): Promise<void> {
  const { pubkey } = account;
  // Replaced when the wait ends; assertSameRelays compares with whatever stands here at that time.
  let read = preferencesRelays(pubkey);
  const assertSameRelays = (when: string) => {
    if (accounts.active !== account) throw new Error("The active account changed. Please try again.");
    const relays = preferencesRelays(pubkey);
    if (!assessPreferencesRelays(relays).met || !isSameFrontier(read, relays))
      throw new Error(`Relay coverage changed ${when}. Please retry.`);
  };
  await replaceEvent({
    address: { kind: PREFERENCES_KIND, pubkey, identifier: PREFERENCES_D_TAG },
    enough: async () => {
      read = await waitUntil({
        timeoutMs: PATIENCE_MS,
        getSnapshot: () => preferencesRelays(pubkey),
        assess: assessPreferencesRelays,
        changes: () => merge(ownListsProgress.changes$, accounts.active$),
        error: ({ summary }) => new Error(summary),
      });
    },
    make: async (previous) => {
      assertSameRelays("before signing");
      // The existing data is handed on to the factory along with the new order; a first save
      // starts from nothing.
      const data = previous ? new AppPreferencesEvent(previous).data : {};
      // Signing may take long, and account, relays or preferences may change meanwhile. Hence the
      // checks that follow, all before anything is published.
      const signed = await account.signEvent(await PreferencesEventFactory.create(previous, data, sort));
      assertSameRelays("while signing");
      // Compares the version now in the store with the one this event was built on. For a first
      // save both ids are undefined, which counts as equal.
      if (eventStore.versionToReplace(signed)?.id !== previous?.id)
        throw new Error("Your preferences changed on another device while saving. Please retry.");
      await publishEvent(signed, [`outbox:${pubkey}`, "fallback-relays"]);
    },
  });
}
