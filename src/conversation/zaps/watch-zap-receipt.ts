import { getZapRequest } from "applesauce-common/helpers/zap";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { filter, merge, type Observable, take } from "rxjs";
import { ZAP_RECEIPT_KIND } from "@/events/event-kinds";
import { listedTagValues, tagValues } from "@/events/tag-values";
import type { ZapInvoice } from "@/identity/wallet/lnurl-pay";
import { eventStore, isValidEvent } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";

/** So much may this device's clock be ahead of a wallet service's: without its receipt, people would pay again. */
const CLOCK_TOLERANCE_S = 900;

/**
 * Emits the receipt for this very invoice, once, whichever way it comes. Relays pass on anybody's: it has to be signed by
 * the service that wrote the invoice.
 */
export function watchZapReceipt({ request, service }: ZapInvoice): Observable<NostrEvent> {
  const wanted = {
    kinds: [ZAP_RECEIPT_KIND],
    "#p": tagValues(request, "p"),
    "#e": tagValues(request, "e"),
    since: request.created_at - CLOCK_TOLERANCE_S,
  };
  const relays = listedTagValues(request, "relays");
  const fromRelays = resilientSubscription(relayPool, relays, [wanted]).pipe(filter(isValidEvent));
  return merge(fromRelays, eventStore.filters(wanted)).pipe(
    filter((receipt) => receipt.pubkey === service && getZapRequest(receipt)?.id === request.id),
    take(1),
  );
}
