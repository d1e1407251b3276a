import type { IncomingMessage, ServerResponse } from "node:http";
import { encodeBytes } from "nostr-tools/nip19";
import type { NostrEvent } from "nostr-tools/pure";
import { answer, answerJson, type Host } from "./host";
import { person } from "./people";

/** An invoice over this amount that decodes like a real one. */
function invoiceOver(millisats: number): string {
  const bytes = new Uint8Array(70).map(() => Math.floor(Math.random() * 256));
  bytes[4] = 0; // else a tag follows the time, which may say that the invoice has expired
  return encodeBytes(`lnbc${millisats * 10}p`, bytes);
}

/** The server behind lightning addresses, which hands out invoices and writes receipts (LNURL-pay, NIP-57). */
export class LightningServer implements Host {
  /** Asks for this many times what was wanted. */
  overcharge = 1;
  private readonly own = person("lightning server");
  /** The names of those whom somebody asked how to pay, one for each question. */
  readonly asked: string[] = [];
  private readonly requests = new Map<string, NostrEvent>();

  constructor(private readonly origin: string) {}

  /** What people write into their profile to be paid here. Addresses like those of mail lead to servers with TLS only. */
  addressOf(name: string): { lud16: string } | { lud06: string } {
    const { protocol, host } = new URL(this.origin);
    if (protocol === "https:") return { lud16: `${name}@${host}` };
    return { lud06: encodeBytes("lnurl", Buffer.from(`${this.origin}/.well-known/lnurlp/${name}`)) };
  }

  /** The invoices handed out, the latest last. */
  get invoices(): readonly string[] {
    return [...this.requests.keys()];
  }

  request(request: IncomingMessage, response: ServerResponse): void {
    const url = new URL(request.url ?? "/", this.origin);
    if (url.pathname.startsWith("/.well-known/lnurlp/")) {
      this.asked.push(url.pathname.slice(20));
      answerJson(response, {
        tag: "payRequest",
        callback: `${this.origin}/pay?to=${encodeURIComponent(url.pathname.slice(20))}`,
        minSendable: 1000,
        maxSendable: 1_000_000_000,
        allowsNostr: true,
        nostrPubkey: this.own.pubkey,
      });
      return;
    }
    const zapRequest = url.searchParams.get("nostr");
    if (url.pathname !== "/pay" || !zapRequest) {
      answer(response, 404);
      return;
    }
    const invoice = invoiceOver(Number(url.searchParams.get("amount")) * this.overcharge);
    this.requests.set(invoice, JSON.parse(zapRequest));
    answerJson(response, { pr: invoice, routes: [] });
  }

  /** The receipt for a paid invoice, and the relays that are to get it. */
  receiptFor(invoice: string): { receipt: NostrEvent; relays: string[] } {
    const request = this.requests.get(invoice);
    if (!request) throw new Error("No such invoice");
    const pointers = request.tags.filter(([name = ""]) => ["p", "e", "a"].includes(name));
    const receipt = this.own.sign({
      kind: 9735,
      tags: [...pointers, ["bolt11", invoice], ["description", JSON.stringify(request)]],
    });
    return { receipt, relays: request.tags.find(([name]) => name === "relays")?.slice(1) ?? [] };
  }
}
