import { combineLatest, distinctUntilChanged, map, type Observable } from "rxjs";
import { extraRelaysSetting } from "@/device/settings";
import { sameStringList } from "@/lib/sets";
import { eventStore } from "../event-store";
import { watchOutboxRelays } from "./find-mailboxes";

/** Anybody can list thousands of relays, and browsers open some 250 sockets in all. */
const MOST_OUTBOXES = 30;

/** The relays of somebody's list that are asked for what they published. */
export function outboxesToAsk(outboxes: readonly string[]): readonly string[] {
  return outboxes.slice(0, MOST_OUTBOXES);
}

/** The same as their list changes. Who has none publishes on the fallback relays. */
export function watchOutboxesToAsk(pubkey: string): Observable<readonly string[]> {
  return combineLatest([watchOutboxRelays(eventStore, pubkey), extraRelaysSetting]).pipe(
    map(([outboxes = [], fallbacks]) => (outboxes.length > 0 ? outboxesToAsk(outboxes) : fallbacks)),
    distinctUntilChanged(sameStringList),
  );
}
