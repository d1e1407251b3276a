/*
 * Lets an account sign and encrypt through a signer app, which is reached through the native
 * shell's plugin. Signing and ciphers first go through getPublicKey, which introduces the app to
 * the plugin and asks for the key if none is known yet. The account saves the package name beside
 * its common fields, so a restored one starts with its key and is spared that question.
 */
import { BaseAccount, type SerializedAccount } from "applesauce-accounts";
import { getEventHash, type NostrEvent, verifyEvent } from "applesauce-core/helpers/event";
import { normalizeToPubkey, npubEncode } from "applesauce-core/helpers/pointers";
import type { ISigner } from "applesauce-signers";
import { type NativeSignerPlugin, nativeShell } from "@/device/native-shell";

interface SignerApp {
  packageName: string;
}

/**
 * Looked up for each request and not when a signer is built, so accounts can be restored outside
 * the Android shell and fail only once they are used.
 */
function signerPlugin(): NativeSignerPlugin {
  const shell = nativeShell();
  if (shell === undefined) throw new Error("Signer apps can only be reached from the Android app.");
  return shell.signer;
}

/** Signs through a signer app installed on the same Android device (NIP-55). */
export class AndroidNativeSigner implements ISigner {
  readonly permissions: string[] = [];
  /**
   * This only builds closures. They read the package name and key when a request is made, so the
   * constructor needn't have finished.
   */
  readonly nip04 = this.ciphers("nip04Encrypt", "nip04Decrypt");
  readonly nip44 = this.ciphers("nip44Encrypt", "nip44Decrypt");
  connected = false;

  constructor(
    readonly packageName: string,
    private pubkey: string | null = null,
  ) {}

  static async getSignerApps(): Promise<SignerApp[]> {
    return (await signerPlugin().listSignerApps()).apps;
  }

  /**
   * A restored signer has a key but isn't connected, so it names its package and skips the
   * question. If a step fails, connected stays false and the next call starts over.
   */
  async getPublicKey(): Promise<string> {
    if (this.connected && this.pubkey !== null) return this.pubkey;
    const plugin = signerPlugin();
    await plugin.setPackageName(this.packageName);
    if (this.pubkey === null) {
      const { npub } = await plugin.getPublicKey(this.packageName, this.permissions);
      const pubkey = normalizeToPubkey(npub);
      if (!pubkey) throw new Error("Invalid public key");
      this.pubkey = pubkey;
    }
    this.connected = true;
    return this.pubkey;
  }

  async signEvent(template: Parameters<ISigner["signEvent"]>[0]): Promise<NostrEvent> {
    const pubkey = await this.getPublicKey();
    const withPubkey = { ...template, pubkey };
    const unsigned = { ...withPubkey, id: getEventHash(withPubkey), sig: "" };
    const answer = await signerPlugin().signEvent(
      this.packageName,
      JSON.stringify(unsigned),
      unsigned.id,
      npubEncode(pubkey),
    );
    // Only the id and signature come from the app. If it changed the content or signed with
    // another key, they don't fit the event built here, and verification fails.
    const signed = { ...unsigned, id: answer.id, sig: answer.signature };
    if (!verifyEvent(signed)) throw new Error("Invalid signature");
    return signed;
  }

  private ciphers(
    encrypt: "nip04Encrypt" | "nip44Encrypt",
    decrypt: "nip04Decrypt" | "nip44Decrypt",
  ): NonNullable<ISigner["nip44"]> {
    const request = async (method: typeof encrypt | typeof decrypt, peer: string, text: string) => {
      // The account's own key goes along as an npub, while the peer's is passed on just as the
      // caller gave it.
      const user = npubEncode(await this.getPublicKey());
      return (await signerPlugin()[method](this.packageName, text, crypto.randomUUID(), peer, user)).result;
    };
    return {
      encrypt: (peer, plaintext) => request(encrypt, peer, plaintext),
      decrypt: (peer, ciphertext) => request(decrypt, peer, ciphertext),
    };
  }
}

export class AndroidNativeAccount extends BaseAccount<AndroidNativeSigner, SignerApp, unknown> {
  static readonly type = "android-native";

  override toJSON(): SerializedAccount<SignerApp, unknown> {
    return this.saveCommonFields({ signer: { packageName: this.signer.packageName } });
  }

  /**
   * With the key handed to the signer, the first request needs only setPackageName. The common
   * fields bring back the saved id in place of a new one.
   */
  static fromJSON(record: SerializedAccount<SignerApp, unknown>): AndroidNativeAccount {
    const signer = new AndroidNativeSigner(record.signer.packageName, record.pubkey);
    return BaseAccount.loadCommonFields(new AndroidNativeAccount(record.pubkey, signer), record);
  }

  /**
   * The account keeps the very signer that was asked, which is connected by then, so signing
   * doesn't ask again.
   */
  static async fromApp(app: SignerApp): Promise<AndroidNativeAccount> {
    const signer = new AndroidNativeSigner(app.packageName);
    return new AndroidNativeAccount(await signer.getPublicKey(), signer);
  }
}
