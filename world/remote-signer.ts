import { setTimeout as sleep } from "node:timers/promises";
import * as nip04 from "nostr-tools/nip04";
import * as nip44 from "nostr-tools/nip44";
import type { EventTemplate, NostrEvent } from "nostr-tools/pure";
import { type Person, person } from "./people";
import type { World } from "./world";

const requestKind = 24133;

interface Request {
  id: string;
  method: string;
  params: string[];
}

/** A signer app on another device of one person (NIP-46). It has a key of its own, and signs with its holder's. */
export class RemoteSigner {
  /** While true, requests wait for the person to approve them; connecting and telling the public key need no approval. */
  isAway = false;
  /** While true, the person says no. */
  refuses = false;
  /** While it has an address, whatever is asked waits for a confirmation on that page. */
  confirmationPage: string | undefined;
  /** The methods asked for, in their order. */
  readonly asked: string[] = [];
  private readonly own: Person;
  private readonly secret: string;
  private readonly clients = new Set<string>();
  private readonly relays = new Set<string>();

  constructor(
    readonly holder: Person,
    private readonly world: World,
    relays: readonly string[] = [],
  ) {
    this.own = person(`signer app of ${holder.name}`);
    this.secret = `secret of ${holder.name}`;
    this.listen(relays);
  }

  /** What its holder pastes into a client. */
  get bunkerUri(): string {
    const query = new URLSearchParams([
      ...Array.from(this.relays, (relay) => ["relay", relay]),
      ["secret", this.secret],
    ]);
    return `bunker://${this.own.pubkey}?${query}`;
  }

  /** Scans the address that a client shows ("nostrconnect://…") and answers it. */
  answerInvitation(uri: string): void {
    const { hostname, searchParams } = new URL(uri);
    const client = hostname || uri.slice("nostrconnect://".length, "nostrconnect://".length + 64);
    this.clients.add(client);
    this.listen(searchParams.getAll("relay"));
    this.send(client, { id: "invitation", result: searchParams.get("secret") });
  }

  private listen(relays: readonly string[]): void {
    for (const relay of relays) {
      this.relays.add(relay);
      this.world.relay(relay).listeners.add(this.hear);
    }
  }

  private readonly seen = new Set<string>();
  private readonly hear = (event: NostrEvent): void => {
    const isForThis = event.kind === requestKind && event.tags.some((tag) => tag[1] === this.own.pubkey);
    if (!isForThis || this.seen.has(event.id)) return;
    this.seen.add(event.id);
    void this.answer(event);
  };

  private async answer(event: NostrEvent): Promise<void> {
    const request: Request = JSON.parse(nip44.decrypt(event.content, this.keyWith(event.pubkey)));
    this.asked.push(request.method);
    if (this.confirmationPage)
      this.send(event.pubkey, { id: request.id, result: "auth_url", error: this.confirmationPage });
    while (this.confirmationPage) await sleep(20);
    try {
      const result = await this.handle(event.pubkey, request);
      this.send(event.pubkey, { id: request.id, result });
    } catch (error) {
      this.send(event.pubkey, { id: request.id, result: "", error: String(error) });
    }
  }

  private async handle(client: string, { method, params }: Request): Promise<string> {
    const { holder } = this;
    const [first = "", second = ""] = params;
    if (method === "connect") {
      if (second !== this.secret) throw new Error("wrong secret");
      this.clients.add(client);
      return "ack";
    }
    if (!this.clients.has(client)) throw new Error("not connected");
    if (method === "get_public_key") return holder.pubkey;
    if (method === "ping") return "pong";
    while (this.isAway) await sleep(20);
    if (this.refuses) throw new Error("rejected by its holder");
    if (method === "sign_event") {
      return JSON.stringify(holder.sign(JSON.parse(first) as EventTemplate));
    }
    const shared = nip44.getConversationKey(holder.secretKey, first);
    if (method === "nip44_encrypt") return nip44.encrypt(second, shared);
    if (method === "nip44_decrypt") return nip44.decrypt(second, shared);
    if (method === "nip04_encrypt") return nip04.encrypt(holder.secretKey, first, second);
    if (method === "nip04_decrypt") return nip04.decrypt(holder.secretKey, first, second);
    throw new Error(`unknown method ${method}`);
  }

  private keyWith(client: string): Uint8Array {
    return nip44.getConversationKey(this.own.secretKey, client);
  }

  private send(client: string, response: object): void {
    const content = nip44.encrypt(JSON.stringify(response), this.keyWith(client));
    const event = this.own.sign({ kind: requestKind, tags: [["p", client]], content });
    for (const relay of this.relays) this.world.relay(relay).publish(event);
  }
}
