import type { ISigner } from "applesauce-signers";
import { gitIndexRelaysSetting } from "@/device/settings";
import type { CiCoordinatorAdvertisement } from "@/events/ci/coordinator-records";
import { CiSecretUpdateFactory } from "@/events/ci/secret-update-event";
import type { RepoCoordinate } from "@/events/coordinates";
import { getEventRelayHint } from "@/events/relay-hints";
import { unixNow } from "@/lib/newest-first";
import { unique } from "@/lib/sets";
import { publishToEachRelay } from "@/nostr/outbox/publish-to-each-relay";

interface SecretUpdateToSend {
  signer: ISigner;
  /** The maintainer who must have signed. */
  author: string;
  repositoryCoordinate: RepoCoordinate;
  repositoryRelayHint: string | undefined;
  advertisement: CiCoordinatorAdvertisement;
  set: ReadonlyMap<string, string>;
  remove: readonly string[];
}

/** What is known of a delivered update: names, never values. */
export interface CiSecretUpdateReceipt {
  eventId: string;
  author: string;
  createdAt: number;
  setNames: string[];
  removeNames: string[];
  acceptedRelays: string[];
  attemptedRelays: string[];
}

/** When each coordinator's last update was, by its pubkey. */
const lastUpdates = new Map<string, number>();

/**
 * Hands secrets to a coordinator. The event goes to its inbox relays alone: it takes no part in the event store, the
 * cache or the outbox, and is not sent again later. That a relay took it doesn't say that the coordinator did.
 */
export async function sendCiSecretUpdate(update: SecretUpdateToSend): Promise<CiSecretUpdateReceipt> {
  const { signer, author, repositoryCoordinate, repositoryRelayHint, advertisement, set, remove } = update;
  const recipient = advertisement.secretsRecipient;
  if (!recipient || recipient.relays.length === 0)
    throw new Error("This coordinator is not accepting encrypted secrets.");
  // Its clock may be ahead of this one. It tells updates apart by their times: no two of them may have the same.
  const earliest = (lastUpdates.get(advertisement.pubkey) ?? 0) + 1;
  const createdAt = Math.max(unixNow(), advertisement.event.created_at, earliest);
  if (createdAt >= advertisement.expiration)
    throw new Error("The coordinator's secret recipient has expired. Wait for its next advertisement.");
  lastUpdates.set(advertisement.pubkey, createdAt);
  const advertisementRelayHint = getEventRelayHint(advertisement.event.id) ?? gitIndexRelaysSetting.value[0];
  if (!advertisementRelayHint)
    throw new Error("No relay hint is available for the coordinator advertisement.");

  const event = await CiSecretUpdateFactory.create({
    author,
    repositoryCoordinate,
    repositoryRelayHint,
    coordinatorPubkey: advertisement.pubkey,
    advertisementId: advertisement.event.id,
    advertisementRelayHint,
    recipientPubkey: recipient.pubkey,
    createdAt,
    set,
    remove,
  }).sign(signer);
  if (event.pubkey !== author) throw new Error("The active signer does not match the repository maintainer.");

  const answers = await publishToEachRelay(event, recipient.relays);
  const acceptedRelays = answers.filter(({ ok }) => ok).map(({ from }) => from);
  if (acceptedRelays.length === 0) {
    const messages = answers.flatMap(({ message }) => message || []).join("; ");
    throw new Error(
      messages
        ? `No secret inbox accepted the update: ${messages}`
        : "No secret inbox accepted the encrypted update.",
    );
  }
  return {
    eventId: event.id,
    author,
    createdAt,
    setNames: [...set.keys()],
    removeNames: unique(remove),
    acceptedRelays,
    attemptedRelays: [...recipient.relays],
  };
}
