import type { EventFactory } from "applesauce-core/factories";
import { encrypt, getConversationKey } from "nostr-tools/nip44";
import { generateSecretKey, getPublicKey } from "nostr-tools/pure";
import type { RepoCoordinate } from "@/events/coordinates";
import { CI_SECRET_UPDATE_KIND } from "@/events/event-kinds";
import { eventTemplate } from "@/events/event-template";
import { unixNow } from "@/lib/newest-first";
import { unique } from "@/lib/sets";
import { utf8ByteLength, validateCiSecretUpdate } from "./secret-rules";

/** The most that the encryption takes at once. */
const SECRET_UPDATE_MAX_BYTES = 65_535;

interface CiSecretUpdate {
  /** The maintainer who signs. */
  author: string;
  repositoryCoordinate: RepoCoordinate;
  repositoryRelayHint?: string | undefined;
  coordinatorPubkey: string;
  /** The advertisement that names the recipient, and where to find it. */
  advertisementId: string;
  advertisementRelayHint: string;
  /** Who alone can read the update; seldom the coordinator's own key. */
  recipientPubkey: string;
  createdAt?: number | undefined;
  set: ReadonlyMap<string, string>;
  remove: readonly string[];
}

export const CiSecretUpdateFactory = {
  /** Throws when the update breaks a rule. Outside the encrypted content it says neither names nor values. */
  create(update: CiSecretUpdate): EventFactory<typeof CI_SECRET_UPDATE_KIND> {
    const { author, recipientPubkey, set, remove, createdAt = unixNow() } = update;
    validateCiSecretUpdate(set, remove);
    const payload = JSON.stringify({
      author,
      created_at: createdAt,
      set: Object.fromEntries(set),
      remove: unique(remove),
    });
    if (utf8ByteLength(payload) > SECRET_UPDATE_MAX_BYTES)
      throw new Error("The encrypted secret update exceeds the 65,535 byte limit.");
    const { sender, content } = encryptOnce(payload, recipientPubkey);
    const { repositoryCoordinate, repositoryRelayHint, advertisementId, advertisementRelayHint } = update;
    return eventTemplate({
      kind: CI_SECRET_UPDATE_KIND,
      created_at: createdAt,
      content,
      tags: [
        ["a", repositoryCoordinate, ...(repositoryRelayHint ? [repositoryRelayHint] : [])],
        ["p", update.coordinatorPubkey],
        ["e", advertisementId, advertisementRelayHint, "secrets-key"],
        ["sender", sender],
        ["recipient", recipientPubkey],
        ["encryption", "nip44-v2"],
      ],
    });
  },
};

/** Encrypts with a key made for this text alone, which nobody can ever use again: only its public half is left. */
function encryptOnce(text: string, recipientPubkey: string): { sender: string; content: string } {
  const secretKey = generateSecretKey();
  let conversationKey: Uint8Array | undefined;
  try {
    conversationKey = getConversationKey(secretKey, recipientPubkey);
    return { sender: getPublicKey(secretKey), content: encrypt(text, conversationKey) };
  } finally {
    conversationKey?.fill(0);
    secretKey.fill(0);
  }
}
