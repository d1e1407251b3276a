import type { IncomingMessage, ServerResponse } from "node:http";
import { answer, answerJson, type Host } from "./host";

/** A domain that says which key its names stand for (NIP-05). */
export class NameServer implements Host {
  down = false;
  /** Answers everything with this status. */
  status?: number;
  readonly requests: string[] = [];
  /** Relays given with a name's key, by the key. */
  readonly relays = new Map<string, string[]>();

  /** From each name to its public key. */
  constructor(readonly names = new Map<string, string>()) {}

  request(request: IncomingMessage, response: ServerResponse): void {
    const url = new URL(request.url ?? "/", "http://names");
    this.requests.push(`${url.pathname}${url.search}`);
    const name = url.searchParams.get("name") ?? "";
    const pubkey = this.names.get(name);
    const relays = pubkey && this.relays.get(pubkey);
    if (this.status !== undefined) answer(response, this.status);
    else if (url.pathname !== "/.well-known/nostr.json") answer(response, 404);
    else {
      answerJson(response, {
        names: pubkey ? { [name]: pubkey } : {},
        ...(relays && { relays: { [pubkey]: relays } }),
      });
    }
  }
}
