import type { EventStore } from "applesauce-core/event-store";
import { combineLatest, distinctUntilChanged, map, type Observable, startWith } from "rxjs";
import { extraRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { RELAY_LIST_KIND } from "@/events/event-kinds";
import { readMailboxes } from "@/events/lists/mailboxes";
import { sortedRelayUrlSet } from "@/lib/relay-url";
import { without } from "@/lib/sets";
import type { Assessment } from "@/lib/wait-until";
import { eventStore } from "../event-store";
import { MAILBOX_RELAYS_PER_GROUP } from "../loaders/find-mailboxes";
import type { RelayProgress } from "../subscriptions/relay-progress";
import { ownListsProgress } from "./own-lists-read-progress";
import { meetsRelayQuorum, type WriterQuorum } from "./relay-quorum";

/** The relays that know the newest versions of what a person publishes. All lists are sorted. */
export interface WriterRelays {
  /** Only the first of their relay list are sent every version: what the others have may be years old. */
  readonly outboxes: readonly string[];
  /** These are sent the same; none of them is among the outboxes. */
  readonly fallbacks: readonly string[];
  /** Where relay lists are looked up. */
  readonly lookups: readonly string[];
  /** Whether it is established where the person publishes. */
  readonly mailboxDiscovery: "known" | "checking" | "unavailable";
  readonly hasRelayList: boolean;
}

export function writerRelaysOf(
  pubkey: string,
  store: Pick<EventStore, "getReplaceable"> = eventStore,
): WriterRelays {
  const relayList = store.getReplaceable(RELAY_LIST_KIND, pubkey);
  const outboxes = relayList ? readMailboxes(relayList).outboxes.slice(0, MAILBOX_RELAYS_PER_GROUP) : [];
  const lookups = sortedRelayUrlSet(lookupRelaysSetting.value);
  const hasRelayList = relayList !== undefined;
  return {
    outboxes: outboxes.sort(),
    fallbacks: without(sortedRelayUrlSet(extraRelaysSetting.value), outboxes),
    lookups,
    mailboxDiscovery: mailboxDiscoveryStatus(ownListsProgress.get(pubkey), lookups, hasRelayList),
    hasRelayList,
  };
}

export function watchWriterRelays(pubkey: string, store: EventStore = eventStore): Observable<WriterRelays> {
  return combineLatest([
    store.timeline({ kinds: [RELAY_LIST_KIND], authors: [pubkey] }),
    extraRelaysSetting,
    lookupRelaysSetting,
    ownListsProgress.changes$.pipe(startWith(undefined)),
  ]).pipe(
    map(() => writerRelaysOf(pubkey, store)),
    distinctUntilChanged((a, b) => JSON.stringify(a) === JSON.stringify(b)),
  );
}

/** Whether it is established which relay list a person has, if any. A list at hand settles it. */
export function mailboxDiscoveryStatus(
  progress: RelayProgress | undefined,
  lookupRelays: readonly string[],
  hasRelayList: boolean,
): "known" | "checking" | "unavailable" {
  if (hasRelayList) return "known";
  if (!progress) return "checking";
  const relays = sortedRelayUrlSet(lookupRelays);
  const read = relays.filter(progress.isUpToDate).length;
  const awaited = relays.filter(progress.mayBeUpToDateSoon).length;
  if (meetsRelayQuorum(read, relays.length)) return "known";
  return meetsRelayQuorum(read + awaited, relays.length) ? "checking" : "unavailable";
}

/** Whether enough relays are up to date, and whether it is worth waiting for more. `isEnough` is told which to count. */
export function assessRelays(
  { isUpToDate, mayBeUpToDateSoon }: RelayProgress,
  isEnough: (counts: (relay: string) => boolean) => boolean,
): Assessment {
  return {
    met: isEnough(isUpToDate),
    possible: isEnough((relay) => isUpToDate(relay) || mayBeUpToDateSoon(relay)),
  };
}

/** The same by a rule for what is published to the outbox and the fallback relays. */
export function assessWriterRelays(
  { outboxes, fallbacks }: WriterRelays,
  progress: RelayProgress,
  rule: WriterQuorum,
): Assessment {
  return assessRelays(progress, (counts) =>
    rule(outboxes.filter(counts).length, outboxes.length, fallbacks.filter(counts).length, fallbacks.length),
  );
}
