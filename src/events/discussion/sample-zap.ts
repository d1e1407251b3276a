import type { NostrEvent } from "applesauce-core/helpers/event";
import { encodeBytes } from "nostr-tools/nip19";
import { finalizeEvent } from "nostr-tools/pure";
import { ZAP_REQUEST_KIND } from "@/events/event-kinds";
import { sampleEvent } from "@/events/sample-event";

/** A lightning invoice for unit tests that decodes like a real one: a time, an empty signature, an amount. */
export function sampleInvoice(millisats: number): string {
  return encodeBytes(`lnbc${millisats * 10}p`, new Uint8Array(70));
}

interface SampleZap {
  sender: Uint8Array;
  target: { id: string; pubkey: string; coordinate?: string };
  millisats: number;
  message?: string;
}

/** The receipt a wallet service would publish for a zap of the target. */
export function sampleZapReceipt({ sender, target, millisats, message = "" }: SampleZap): NostrEvent {
  const pointers = [
    ["e", target.id],
    ["p", target.pubkey],
    ...(target.coordinate ? [["a", target.coordinate]] : []),
  ];
  const tags = [...pointers, ["amount", String(millisats)], ["relays", "wss://relay.example"]];
  const request = finalizeEvent({ kind: ZAP_REQUEST_KIND, created_at: 1, tags, content: message }, sender);
  return sampleEvent({
    kind: 9735,
    tags: [...pointers, ["bolt11", sampleInvoice(millisats)], ["description", JSON.stringify(request)]],
  });
}
