import { hexToBytes } from "@noble/hashes/utils.js";
import { parseWalletConnectURI } from "applesauce-wallet-connect/helpers/connect-uri";
import { createWalletError, type WalletErrorCode } from "applesauce-wallet-connect/helpers/error";
import type { PayInvoiceMethod } from "applesauce-wallet-connect/helpers/methods";
import { WalletConnect } from "applesauce-wallet-connect/wallet-connect";
import { concat, filter, firstValueFrom, NEVER, shareReplay, take, timeout } from "rxjs";
import { isHex64 } from "@/lib/identifier-patterns";
import { isValidEvent } from "@/nostr/event-store";
import { classifyPublishFailure, isAcceptedRelayResponse } from "@/nostr/outbox/publish-failure";
import { relayPool } from "@/nostr/relay-pool";
import { resilientSubscription } from "@/nostr/subscriptions/many-relays-subscription";

const WALLET_ANSWERS_MS = 20_000;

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
        if (answers.every(isRefused))
          throw new Error(answers[0]?.message || "The wallet's relay takes no requests.");
      },
    });
    // The toolkit forgets what the wallet said of itself a minute before it asks again, and requests would wait for good.
    this.encryption$ = this.encryption$.pipe(take(1), shareReplay(1));
  }

  /** Fails without a word of the text, which holds a secret. */
  static fromConnectionString(text: string): LightningWallet {
    if (!URL.canParse(text)) throw new Error("Invalid connection string");
    const { relays, secret, service } = parseWalletConnectURI(text);
    const pubkey = service.replace(/^\/\//, ""); // older browsers read it as a path
    if (!isHex64(pubkey) || !isHex64(secret)) throw new Error("Invalid connection string");
    return new LightningWallet({ relays, secret: hexToBytes(secret), service: pubkey.toLowerCase() });
  }

  /**
   * Fails only when nothing was paid, or once the time is over. The toolkit's own way gives up after half a minute, when
   * people may still be unlocking their wallet, and looks for the reason of a refusal where wallets don't write it.
   */
  async pay(invoice: string, patienceMs: number): Promise<void> {
    // Without a word from the wallet the request would wait unsent, and go out at any time.
    const isThere = this.encryption$.pipe(timeout({ first: WALLET_ANSWERS_MS }));
    await firstValueFrom(isThere).catch(() => {
      throw new Error("Your wallet can't be reached. Nothing was paid.");
    });
    const call = this.genericCall<PayInvoiceMethod>("pay_invoice", { invoice }, { timeout: patienceMs });
    const { error } = await firstValueFrom(call);
    if (error) {
      const { code, message }: { code?: WalletErrorCode; message?: string } = error;
      throw createWalletError(code ?? "OTHER", message ?? "");
    }
  }
}

/** Only a relay that says no hasn't passed the request on: one that falls silent may have. */
function isRefused(answer: { ok: boolean; message?: string }): boolean {
  if (isAcceptedRelayResponse(answer)) return false;
  const failure = classifyPublishFailure(answer.message ?? "");
  return failure.kind !== "transient" || failure.subkind === "rate-limit";
}
