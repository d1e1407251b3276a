import { bytesToHex, hexToBytes } from "@noble/hashes/utils.js";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { PrivateKeySigner } from "applesauce-signers/signers/private-key-signer";
import { generateSecretKey, getPublicKey } from "nostr-tools/pure";
import { notificationKeyTemplate } from "@/events/app-data/notification-events";
import { LOWER_HEX64_PATTERN } from "@/lib/identifier-patterns";
import { type Dated, isNewerEvent } from "@/lib/newest-first";
import { notificationKeyStorageKey } from "./notification-key-storage";
import type { SyncDevice } from "./sync-device";

/** The key that a person's devices share for their notifications, ready for use. */
export interface NotificationKey {
  signer: PrivateKeySigner;
  pubkey: string;
  /** The event that hands it to the other devices. */
  envelopeEventId: string;
}

interface CachedKey {
  hexKey: string;
  eventId: string;
  createdAt: number;
}

function isCachedKey(value: unknown): value is CachedKey {
  if (typeof value !== "object" || value === null) return false;
  const { hexKey, eventId, createdAt }: Partial<Record<keyof CachedKey, unknown>> = value;
  return isKey(hexKey) && typeof eventId === "string" && typeof createdAt === "number";
}

function isKey(text: unknown): text is string {
  if (typeof text !== "string" || !LOWER_HEX64_PATTERN.test(text)) return false;
  try {
    return getPublicKey(hexToBytes(text)) !== "";
  } catch {
    return false; // a number that is no key of the curve
  }
}

function keyOf({ hexKey, eventId }: CachedKey): NotificationKey {
  return {
    signer: PrivateKeySigner.fromKey(hexKey),
    pubkey: getPublicKey(hexToBytes(hexKey)),
    envelopeEventId: eventId,
  };
}

const KEY_FIELD = "nsec-for-notification-state";

/** The key in an opened envelope. An error would quote the text, which may hold the key all the same. */
function keyIn(text: string): unknown {
  try {
    const content: unknown = JSON.parse(text);
    if (typeof content !== "object" || content === null) return undefined;
    return Reflect.get(content, KEY_FIELD) ?? Reflect.get(content, "nsec");
  } catch {
    return undefined;
  }
}

/** Finds the key of one person, or makes it. It is in memory for as long as this object is. */
export class NotificationKeyring {
  #resolved: NotificationKey | undefined;
  readonly #underWay = new Map<string, Promise<NotificationKey | undefined>>();

  constructor(
    readonly pubkey: string,
    readonly device: SyncDevice,
  ) {}

  /** The public key that was in use on this device last. */
  async cachedPubkey(): Promise<string | undefined> {
    const cached = await this.#readCache();
    return cached && keyOf(cached).pubkey;
  }

  /**
   * The key in the newest envelope that is known, if any. `mayCreate` is asked again at the last moment; without it no
   * key is made. Who asks for the same while a signer is at it gets the same answer.
   */
  async resolveNotificationKey(
    envelope: NostrEvent | undefined,
    mayCreate?: () => boolean,
  ): Promise<NotificationKey | undefined> {
    const cached = await this.#readCache();
    const isOutdated = cached && envelope && isNewerEvent(envelope, envelopeOf(cached));
    if (isOutdated) await this.device.secrets.remove(this.#storageKey).catch(() => {});
    const usable = isOutdated ? undefined : cached;
    const target = usable?.eventId ?? envelope?.id ?? "absent";
    if (this.#resolved?.envelopeEventId === target) return this.#resolved;

    const request = [target, mayCreate ? "create" : "read"].join(":");
    const underWay = this.#underWay.get(request);
    if (underWay) return underWay;
    const resolving = usable
      ? Promise.resolve(keyOf(usable))
      : envelope
        ? this.#open(envelope)
        : mayCreate
          ? this.#createNotificationKey(mayCreate)
          : Promise.resolve(undefined);
    this.#underWay.set(request, resolving);
    try {
      const key = await resolving;
      if (key) this.#resolved = key;
      return key;
    } finally {
      this.#underWay.delete(request);
    }
  }

  async #open(envelope: NostrEvent): Promise<NotificationKey> {
    const { nip44 } = this.device.activeSignerFor(this.pubkey);
    if (!nip44) throw new Error("The signer does not support nip44.");
    const hexKey = keyIn(await nip44.decrypt(this.pubkey, envelope.content));
    if (!isKey(hexKey)) throw new Error("The encrypted notification key did not contain a usable key");
    return this.#keep({ hexKey, eventId: envelope.id, createdAt: envelope.created_at });
  }

  async #createNotificationKey(mayCreate: () => boolean): Promise<NotificationKey | undefined> {
    const signer = this.device.activeSignerFor(this.pubkey);
    if (!signer.nip44) throw new Error("The signer does not support nip44.");
    const hexKey = bytesToHex(generateSecretKey());
    const content = await signer.nip44.encrypt(this.pubkey, JSON.stringify({ [KEY_FIELD]: hexKey }));
    const envelope = await notificationKeyTemplate(content).sign(signer);
    if (!mayCreate()) return undefined;
    // Only what is on its way counts: other devices would make a key of their own, and never see what this one signs.
    await this.device.publish(envelope, this.pubkey);
    const key = await this.#keep({ hexKey, eventId: envelope.id, createdAt: envelope.created_at });
    this.device.store.add(envelope);
    return key;
  }

  async #keep(record: CachedKey): Promise<NotificationKey> {
    // Otherwise the signer is asked once more at the next start.
    await this.device.secrets.write(this.#storageKey, JSON.stringify(record)).catch(() => {});
    return keyOf(record);
  }

  async #readCache(): Promise<CachedKey | undefined> {
    try {
      const stored: unknown = JSON.parse((await this.device.secrets.read(this.#storageKey)) ?? "null");
      return isCachedKey(stored) ? stored : undefined;
    } catch {
      return undefined;
    }
  }

  get #storageKey(): string {
    return notificationKeyStorageKey(this.pubkey);
  }
}

const envelopeOf = ({ eventId, createdAt }: CachedKey): Dated => ({ id: eventId, created_at: createdAt });
