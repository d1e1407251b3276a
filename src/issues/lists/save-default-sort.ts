import type { IAccount } from "applesauce-accounts";
import { merge } from "rxjs";
import { extraRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import {
  AppPreferencesEvent,
  type ListSortOption,
  PREFERENCES_D_TAG,
  PreferencesEventFactory,
} from "@/events/app-data/preferences-event";
import { PREFERENCES_KIND, RELAY_LIST_KIND } from "@/events/event-kinds";
import { accounts } from "@/identity/accounts/accounts";
import { sortedRelayUrlSet } from "@/lib/relay-url";
import { sameStringList } from "@/lib/sets";
import { type Assessment, waitUntil } from "@/lib/wait-until";
import { eventStore } from "@/nostr/event-store";
import { fetchReplaceableIfMissing } from "@/nostr/loaders/current-replaceable";
import { outboxRelaysOf } from "@/nostr/loaders/find-mailboxes";
import { publishEvent } from "@/nostr/publish-event";
import { identityCoverage } from "@/nostr/read-before-write/own-lists-read-progress";
import { canReadNotificationState } from "@/nostr/read-before-write/relay-quorum";
import { mailboxDiscoveryStatus } from "@/nostr/read-before-write/relay-readiness";
import { PATIENCE_MS, type RelayProgress } from "@/nostr/subscriptions/relay-progress";

/** Where the person's preferences are kept, and how far these relays have been read. */
interface PreferencesRelays {
  readonly progress: RelayProgress | undefined;
  readonly outboxes: readonly string[];
  readonly backups: readonly string[];
  readonly discovery: "known" | "checking" | "unavailable";
}

function preferencesRelays(pubkey: string): PreferencesRelays {
  const progress = identityCoverage.get(pubkey);
  const outboxes = sortedRelayUrlSet(outboxRelaysOf(pubkey));
  const hasRelayList = eventStore.hasReplaceable(RELAY_LIST_KIND, pubkey);
  return {
    progress,
    outboxes,
    backups: sortedRelayUrlSet(extraRelaysSetting.value).filter((relay) => !outboxes.includes(relay)),
    discovery: mailboxDiscoveryStatus(progress, lookupRelaysSetting.value, hasRelayList),
  };
}

/** Whether enough relays have told their latest version: what others keep in the same event must survive. */
export function assessPreferencesRelays(relays: PreferencesRelays): Assessment & { summary: string } {
  const { progress, outboxes, backups, discovery } = relays;
  if (!progress)
    return { met: false, possible: true, summary: "Waiting for the active account subscription." };
  if (discovery !== "known")
    return {
      met: false,
      possible: discovery === "checking",
      summary: "Your publishing relays could not be established.",
    };
  const isEnough = (counts: (relay: string) => boolean) =>
    canReadNotificationState(
      outboxes.filter(counts).length,
      outboxes.length,
      backups.filter(counts).length,
      backups.length,
    );
  return {
    met: isEnough(progress.isUpToDate),
    possible: isEnough((relay) => progress.isUpToDate(relay) || progress.mayBeUpToDateSoon(relay)),
    summary: "Not enough relays have answered the preferences query. Check your relay connections and retry.",
  };
}

const isSameFrontier = (a: PreferencesRelays, b: PreferencesRelays) =>
  a.progress === b.progress && sameStringList(a.outboxes, b.outboxes) && sameStringList(a.backups, b.backups);

/** Makes this the order of all lists of the account, on all its devices. Nothing is published on a guess. */
export async function saveDefaultSort(account: IAccount, sort: ListSortOption): Promise<void> {
  const { pubkey } = account;
  const assertActive = () => {
    if (accounts.active !== account) throw new Error("The active account changed. Please try again.");
  };
  const read = await waitUntil({
    timeoutMs: PATIENCE_MS,
    getSnapshot: () => preferencesRelays(pubkey),
    assess: assessPreferencesRelays,
    changes: () => merge(identityCoverage.changes$, accounts.active$),
    error: ({ summary }) => new Error(summary),
  });
  const assertSameRelays = (when: string) => {
    assertActive();
    const relays = preferencesRelays(pubkey);
    if (!assessPreferencesRelays(relays).met || !isSameFrontier(read, relays))
      throw new Error(`Relay coverage changed ${when}. Please retry.`);
  };
  await fetchReplaceableIfMissing(PREFERENCES_KIND, pubkey, PREFERENCES_D_TAG);
  assertSameRelays("before signing");

  const current = () => eventStore.getReplaceable(PREFERENCES_KIND, pubkey, PREFERENCES_D_TAG);
  const previous = current();
  const data = previous ? new AppPreferencesEvent(previous).data : {};
  const signed = await account.signEvent(await PreferencesEventFactory.create(previous, data, sort));
  assertSameRelays("while signing");
  if (current()?.id !== previous?.id)
    throw new Error("Your preferences changed on another device while saving. Please retry.");
  await publishEvent(signed, [`outbox:${pubkey}`, "fallback-relays"]);
}
