import { hexToBytes } from "@noble/hashes/utils.js";
import { parseWalletConnectURI } from "applesauce-wallet-connect/helpers/connect-uri";
import { createWalletError, type WalletErrorCode } from "applesauce-wallet-connect/helpers/error";
import type { PayInvoiceMethod } from "applesauce-wallet-connect/helpers/methods";
import { WalletConnect } from "applesauce-wallet-connect/wallet-connect";
import { concat, filter, firstValueFrom, NEVER } from "rxjs";
import { isHex64 } from "@/lib/identifier-patterns";
import { isValidEvent } from "@/nostr/event-store";
import { isAcceptedRelayResponse } from "@/nostr/outbox/publish-failure";
import { relayPool } from "@/nostr/relay-pool";
import { resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";

interface WalletAddress {
  relays: string[];
  secret: Uint8Array;
  /** The wallet's key; unknown until it has paired. */
  service?: string;
}

/** A wallet that pays from afar (NIP-47). */
export class LightningWallet extends WalletConnect {
  constructor(address: WalletAddress) {
    super({
      ...address,
      // The client subscribes anew as soon as this ends, which for an address that is no relay's is at once.
      subscriptionMethod: (relays, filters) =>
        concat(resilientSubscription(relayPool, relays, filters), NEVER).pipe(filter(isValidEvent)),
      publishMethod: async (relays, event) => {
        const answers = await relayPool.publish(relays, event);
        if (!answers.some(isAcceptedRelayResponse))
          throw new Error(answers[0]?.message || "The wallet's relay is out of reach.");
      },
    });
  }

  /** Fails without a word of the text, which holds a secret. */
  static fromConnectionString(text: string): LightningWallet {
    if (!URL.canParse(text)) throw new Error("Invalid connection string");
    const { relays, secret, service } = parseWalletConnectURI(text);
    const pubkey = service.replace(/^\/\//, ""); // older browsers read it as a path
    if (!isHex64(pubkey) || !isHex64(secret)) throw new Error("Invalid connection string");
    return new LightningWallet({ relays, secret: hexToBytes(secret), service: pubkey.toLowerCase() });
  }

  /** The toolkit's own looks for the reason of a refusal where wallets don't write it. */
  override async payInvoice(
    invoice: string,
    amount?: number,
  ): Promise<PayInvoiceMethod["response"]["result"]> {
    const call = this.genericCall<PayInvoiceMethod>("pay_invoice", { invoice, ...(amount && { amount }) });
    const { error, result } = await firstValueFrom(call);
    if (error) {
      const { code, message }: { code?: WalletErrorCode; message?: string } = error;
      throw createWalletError(code ?? "OTHER", message ?? "");
    }
    return result;
  }
}
