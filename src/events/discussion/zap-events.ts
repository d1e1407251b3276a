import { getZapPayment, getZapRequest } from "applesauce-common/helpers/zap";
import type { EventFactory } from "applesauce-core/factories";
import { getOrComputeCachedValue } from "applesauce-core/helpers/cache";
import { isAddressableKind, type NostrEvent } from "applesauce-core/helpers/event";
import { ZAP_RECEIPT_KIND, ZAP_REQUEST_KIND } from "@/events/event-kinds";
import { newTemplate } from "@/events/event-template";
import { tagValue, tagValues } from "@/events/tag-values";

interface ZapEntry {
  /** The receipt. */
  event: NostrEvent;
  /** Whoever signed the request to pay; the receipt itself is written by a wallet service. */
  sender: string;
  millisats: number;
  /** Whole sats, fractions dropped. */
  amountSats: number;
  message: string;
}

const ZapSymbol = Symbol.for("zap-entry");

/**
 * Reads a receipt that proves a zap: it carries the sender's signed request, and person, event and amount are those
 * of the request. Anybody can write a receipt, so without this test anybody could speak as anyone.
 */
export function getZapEntry(receipt: NostrEvent): ZapEntry | undefined {
  return getOrComputeCachedValue(receipt, ZapSymbol, () => {
    const payment = receipt.kind === ZAP_RECEIPT_KIND ? getZapPayment(receipt) : undefined;
    const request = payment && getZapRequest(receipt);
    if (!request || !tagValue(receipt, "p")) return undefined;
    const isCopied = ["p", "e", "a"].every((name) => {
      const value = tagValue(receipt, name);
      return value === undefined || value === tagValue(request, name);
    });
    const millisats = payment.amount ?? 0;
    const asked = tagValue(request, "amount");
    if (!isCopied || (asked && Number(asked) !== millisats)) return undefined;
    return {
      event: receipt,
      sender: request.pubkey,
      millisats,
      amountSats: Math.floor(millisats / 1000),
      message: request.content.trim(),
    };
  });
}

/** Further ones count for nothing: for each of them a wallet service has to be asked. */
const MOST_RECIPIENTS = 10;

/** What was zapped, as far as it says who is to be paid. */
export type Zapped = Pick<NostrEvent, "pubkey" | "tags">;

/** Whether the receipt is about a payment to the event's author, or to somebody whom the author shares with. */
export function isPaidToAuthor(receipt: NostrEvent, zapped: Zapped): boolean {
  const recipient = tagValue(receipt, "p");
  return (
    recipient === zapped.pubkey ||
    (recipient !== undefined && tagValues(zapped, "zap").slice(0, MOST_RECIPIENTS).includes(recipient))
  );
}

export const ZapRequestFactory = {
  /** Asks the target's author for an invoice; the receipt is to go to the relays given. */
  event(
    target: NostrEvent,
    millisats: number,
    relays: readonly string[],
    { relayHint, message = "" }: { relayHint?: string; message?: string } = {},
  ): EventFactory<typeof ZAP_REQUEST_KIND> {
    const hint = relayHint ? [relayHint] : [];
    const address = isAddressableKind(target.kind)
      ? [["a", `${target.kind}:${target.pubkey}:${tagValue(target, "d") ?? ""}`, ...hint]]
      : [];
    const tags = [
      ["amount", String(millisats)],
      ["relays", ...relays],
      ["k", String(target.kind)],
      ["e", target.id, ...hint],
      ...address,
      ["p", target.pubkey, ...hint],
    ];
    return newTemplate(ZAP_REQUEST_KIND, tags, message);
  },
};
