import { getZapRequest } from "applesauce-common/helpers/zap";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { filter, merge, type Observable, take } from "rxjs";
import { ZAP_RECEIPT_KIND } from "@/events/event-kinds";
import { unixNow } from "@/lib/newest-first";
import { eventStore, isValidEvent } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";

/** Wallet services' clocks may be a little slow. */
const CLOCK_TOLERANCE_S = 30;

/**
 * Emits the receipt for this very request, once, whichever way it comes. Relays pass on anybody's: it has to be signed by
 * the wallet service that was asked.
 */
export function watchZapReceipt(
  zapRequest: NostrEvent,
  target: NostrEvent,
  relays: readonly string[],
  service: string | undefined,
): Observable<NostrEvent> {
  const wanted = {
    kinds: [ZAP_RECEIPT_KIND],
    "#p": [target.pubkey],
    "#e": [target.id],
    since: unixNow() - CLOCK_TOLERANCE_S,
  };
  const fromRelays = resilientSubscription(relayPool, relays, [wanted]).pipe(filter(isValidEvent));
  return merge(fromRelays, eventStore.filters(wanted)).pipe(
    filter((receipt) => receipt.pubkey === service && getZapRequest(receipt)?.id === zapRequest.id),
    take(1),
  );
}
