/*
 * Plays the wallet's side of Nostr Wallet Connect over one relay, without moving money: paying
 * only records the invoice. Requests enter through a relay listener, are checked and decrypted,
 * and get their answer published back in the encryption they came in. A client becomes known
 * through the connection string or through `accept()`, and requests from others are dropped
 * silently. `isAway` is read when a request arrives, `refuses` only when it is answered.
 */
import * as nip04 from "nostr-tools/nip04";
import * as nip44 from "nostr-tools/nip44";
import type { NostrEvent } from "nostr-tools/pure";
import { type Person, person } from "./people";
import type { Relay } from "./relay";

const [infoKind, requestKind, responseKind] = [13194, 23194, 23195];

/** A lightning wallet that pays for its clients (NIP-47). */
export class Wallet {
  /** Why it pays nothing, such as "INSUFFICIENT_BALANCE". */
  refuses?: string;
  /** Its owner doesn't look: what it is asked waits for `approve()`. */
  isAway = false;
  private readonly waiting: (() => void)[] = [];
  /** The invoices it paid. */
  readonly paid: string[] = [];
  private readonly own: Person;
  private readonly clients: Set<string>;
  /**
   * The key pair behind the connection string. The wallet holds its secret too, because whoever
   * pastes the string signs with it.
   */
  private readonly pasted: Person;

  /** It is reached over one relay, under its address. */
  constructor(
    name: string,
    private readonly relay: Relay,
    private readonly relayUrl: string,
  ) {
    this.own = person(`wallet ${name}`);
    this.pasted = person(`client of wallet ${name}`);
    this.clients = new Set([this.pasted.pubkey]);
    relay.listeners.add((event) => this.hear(event));
    this.introduce([]);
  }

  get pubkey(): string {
    return this.own.pubkey;
  }

  /** What people copy from the wallet and paste into a client. */
  get connectionString(): string {
    const secret = Buffer.from(this.pasted.secretKey).toString("hex");
    return `nostr+walletconnect://${this.pubkey}?${new URLSearchParams({ relay: this.relayUrl, secret })}`;
  }

  /** Reads the code that a client shows ("nostr+walletauth://…") and accepts. */
  accept(uri: string): void {
    // Takes exactly the first 64 lowercase hex digits as the client's public key and ignores
    // whatever follows.
    const client = /^nostr\+walletauth:\/\/([0-9a-f]{64})/.exec(uri)?.[1];
    if (!client) throw new Error(`${uri} names no client`);
    this.clients.add(client);
    // The "p" tag lets the waiting client find out which wallet accepted it. Clients accepted
    // earlier stay in `clients`, though the newest introduction no longer names them.
    this.introduce([["p", client, this.relayUrl]]);
  }

  /**
   * In seconds. Two introductions within second 1000 get 1000 and 1001, so the later one still
   * counts as newer.
   */
  private introducedAt = 0;

  private introduce(tags: string[][]): void {
    // Relays keep the latest introduction only.
    this.introducedAt = Math.max(Math.floor(Date.now() / 1000), this.introducedAt + 1);
    const encryption = ["encryption", "nip44_v2 nip04"];
    this.relay.publish(
      this.own.sign({
        kind: infoKind,
        created_at: this.introducedAt,
        content: "pay_invoice",
        tags: [encryption, ...tags],
      }),
    );
  }

  approve(): void {
    // `splice(0)` empties the queue before anything runs, so no request is answered twice.
    // Clearing `isAway` alone releases nothing.
    for (const act of this.waiting.splice(0)) act();
  }

  private hear({ kind, id, pubkey: client, tags, content }: NostrEvent): void {
    const isForThis =
      kind === requestKind && tags.some(([name, value]) => name === "p" && value === this.pubkey);
    if (!isForThis || !this.clients.has(client)) return;
    const isModern = tags.some(([name, value]) => name === "encryption" && value === "nip44_v2");
    const shared = nip44.getConversationKey(this.own.secretKey, client);
    const text = isModern
      ? nip44.decrypt(content, shared)
      : nip04.decrypt(this.own.secretKey, client, content);
    // Decrypted on arrival, but parsed and answered only when this runs, perhaps much later from
    // `approve()`.
    const act = () => this.reply(client, id, isModern, JSON.parse(text));
    if (this.isAway) this.waiting.push(act);
    else act();
  }

  private reply(client: string, id: string, isModern: boolean, call: Parameters<Wallet["answer"]>[0]): void {
    const shared = nip44.getConversationKey(this.own.secretKey, client);
    const answer = JSON.stringify(this.answer(call));
    const sealed = isModern
      ? nip44.encrypt(answer, shared)
      : nip04.encrypt(this.own.secretKey, client, answer);
    // The "e" tag carries the request's id, by which the client matches answer to request.
    const about = [
      ["p", client],
      ["e", id],
    ];
    this.relay.publish(this.own.sign({ kind: responseKind, content: sealed, tags: about }));
  }

  private answer({ method, params }: { method: string; params: { invoice: string } }): object {
    // Methods other than "pay_invoice" are refused whatever `refuses` says.
    const refusal = method === "pay_invoice" ? this.refuses : "NOT_IMPLEMENTED";
    if (refusal) return { result_type: method, error: { code: refusal, message: "No" }, result: null };
    this.paid.push(params.invoice);
    return { result_type: method, error: null, result: { preimage: "0".repeat(64) } };
  }
}
