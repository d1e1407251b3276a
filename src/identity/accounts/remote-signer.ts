import type { NostrEvent } from "applesauce-core/helpers/event";
import type { RelayPool } from "applesauce-relay";
import { NostrConnectSigner, type NostrConnectSignerOptions } from "applesauce-signers";
import { merge, NEVER, repeat, retry } from "rxjs";
import { isAcceptedRelayResponse } from "@/nostr/outbox/publish-failure";
import { openSignerPage } from "./signer-page";

const LISTEN_AGAIN_MS = 5_000;

/**
 * The road to every remote signer (NIP-46). Listening goes on whatever a relay does, since answers are awaited for as
 * long as the account is there; and a request counts as sent once one relay took it, so that no dead one holds it up.
 */
export function reachRemoteSignersThrough(pool: RelayPool): void {
  NostrConnectSigner.subscriptionMethod = (relays, filters) =>
    merge(
      NEVER, // the toolkit listens again at once when this ends, as it would without any relay
      ...relays.map((url) =>
        pool
          .relay(url)
          .subscription(filters)
          .pipe(repeat({ delay: LISTEN_AGAIN_MS }), retry({ delay: LISTEN_AGAIN_MS })),
      ),
    );

  NostrConnectSigner.publishMethod = async (relays, event) => {
    const deliveries = relays.map(async (url) => {
      const answer = await pool.relay(url).publish(event);
      if (!isAcceptedRelayResponse(answer)) throw new Error(answer.message);
    });
    await Promise.any(deliveries).catch(() => {
      throw new Error("None of the signer's relays took the request.");
    });
  };
}

/** A remote signer met for the first time. */
export class NewRemoteSigner extends NostrConnectSigner {
  constructor(options: NostrConnectSignerOptions) {
    super({ onAuth: openSignerPage, ...options });
  }

  /**
   * Anybody who watches the relay sees the key this client listens on. Only the signer that was shown the invitation
   * knows its secret, so no other may answer it.
   */
  override async handleEvent(event: NostrEvent): Promise<void> {
    if (this.remote === undefined && !(await this.provesInvitation(event))) return;
    return super.handleEvent(event);
  }

  private async provesInvitation(event: NostrEvent): Promise<boolean> {
    try {
      const answer: unknown = JSON.parse(await this.signer.nip44.decrypt(event.pubkey, event.content));
      return (
        typeof answer === "object" && answer !== null && Reflect.get(answer, "result") === this.connectSecret
      );
    } catch {
      return false;
    }
  }

  /** Asked once: every later question would be another round trip. */
  override async getPublicKey(): Promise<string> {
    this.pubkey ??= await super.getPublicKey();
    return this.pubkey;
  }
}
