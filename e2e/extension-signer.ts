import { setTimeout as sleep } from "node:timers/promises";
import * as nip04 from "nostr-tools/nip04";
import * as nip44 from "nostr-tools/nip44";
import type { EventTemplate } from "nostr-tools/pure";
import type { BrowserContext } from "playwright-core";
import type { Person } from "../world/people";

/** A signer extension as the page sees it (`window.nostr`), held by one person. */
export class ExtensionSigner {
  /** While true, requests wait for the person to approve them. */
  isAway = false;
  /** While true, the person says no to everything but the public key. */
  refuses = false;
  /** Says no to these events only. */
  refusesEvent: (template: EventTemplate) => boolean = () => false;
  /** What it was asked to sign. */
  readonly asked: EventTemplate[] = [];

  constructor(readonly holder: Person) {}

  async install(context: BrowserContext): Promise<void> {
    await context.exposeFunction("askExtension", (method: string, ...args: unknown[]) =>
      this.answer(method, args),
    );
    await context.addInitScript(() => {
      const ask =
        (method: string) =>
        (...args: unknown[]) =>
          (window as unknown as { askExtension(...args: unknown[]): Promise<unknown> }).askExtension(
            method,
            ...args,
          );
      Object.assign(window, {
        nostr: {
          getPublicKey: ask("getPublicKey"),
          signEvent: ask("signEvent"),
          nip04: { encrypt: ask("nip04.encrypt"), decrypt: ask("nip04.decrypt") },
          nip44: { encrypt: ask("nip44.encrypt"), decrypt: ask("nip44.decrypt") },
        },
      });
    });
  }

  private async answer(method: string, args: unknown[]): Promise<unknown> {
    const { pubkey, secretKey } = this.holder;
    if (method === "getPublicKey") return pubkey;
    if (method === "signEvent") this.asked.push(args[0] as EventTemplate);
    while (this.isAway) await sleep(20);
    if (this.refuses) throw new Error("User rejected");
    if (method === "signEvent") {
      const template = args[0] as EventTemplate;
      if (this.refusesEvent(template)) throw new Error("User rejected");
      return this.holder.sign(template);
    }
    const [peer, text] = args as [string, string];
    if (method === "nip04.encrypt") return nip04.encrypt(secretKey, peer, text);
    if (method === "nip04.decrypt") return nip04.decrypt(secretKey, peer, text);
    const key = nip44.getConversationKey(secretKey, peer);
    return method === "nip44.encrypt" ? nip44.encrypt(text, key) : nip44.decrypt(text, key);
  }
}
