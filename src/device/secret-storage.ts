import { base64 } from "@scure/base";
import type { DBSchema } from "idb";
import { InOrder } from "@/lib/in-order";
import { nativeShell } from "./native-shell";
import { sharedObjectDatabase } from "./object-database";

/**
 * Where secrets are kept: account keys, the wallet connection, the notification key. In the native shell that
 * is its key store. In a browser the text lies in local storage, sealed with a key that scripts can use but
 * never read.
 */
export interface SecretStorage {
  /**
   * Nothing when none is stored. Fails while what is stored can't be read: don't overwrite it then. A text that nobody
   * can ever open again is set aside, and counts as none.
   */
  read(key: string): Promise<string | null>;
  write(key: string, text: string): Promise<void>;
  remove(key: string): Promise<void>;
  /** Hears of changes made by other windows; returns what ends it. */
  watch(key: string, listener: (text: string | null) => void): () => void;
}

interface SealingKey {
  id: string;
  key: CryptoKey;
}

interface SealingKeySchema extends DBSchema {
  keys: { key: string; value: SealingKey };
}

const openSealingKeys = sharedObjectDatabase<SealingKeySchema>({
  name: "brambleport-keys",
  version: 1,
  upgrade: (database) => {
    database.createObjectStore("keys", { keyPath: "id" });
  },
});

const CIPHER = "AES-GCM";
const NONCE_BYTES = 12;

async function sealingKey(): Promise<SealingKey> {
  const database = await openSealingKeys();
  const [existing] = await database.getAll("keys");
  if (existing !== undefined) return existing;
  const made: SealingKey = {
    id: crypto.randomUUID(),
    key: await crypto.subtle.generateKey({ name: CIPHER, length: 256 }, false, ["encrypt", "decrypt"]),
  };
  // Another window may have made one meanwhile: all windows must settle on the same.
  const transaction = database.transaction("keys", "readwrite");
  const [first] = await transaction.store.getAll();
  if (first === undefined) await transaction.store.add(made);
  await transaction.done;
  return first ?? made;
}

/** A device's first key takes a moment to make: whoever is about to give a secret need not wait for it then. */
export function prepareForSecrets(): void {
  if (!nativeShell()?.keyStore) sealingKey().catch(() => {}); // the write that needs it tries again, and tells
}

/** "<id of the sealing key>.<nonce and cipher text>"; the storage key is sealed in, so texts can't be swapped. */
async function seal(key: string, text: string): Promise<string> {
  const { id, key: sealing } = await sealingKey();
  const nonce = crypto.getRandomValues(new Uint8Array(NONCE_BYTES));
  const encoder = new TextEncoder();
  const cipherText = await crypto.subtle.encrypt(
    { name: CIPHER, iv: nonce, additionalData: encoder.encode(key) },
    sealing,
    encoder.encode(text),
  );
  const sealed = new Uint8Array(NONCE_BYTES + cipherText.byteLength);
  sealed.set(nonce);
  sealed.set(new Uint8Array(cipherText), NONCE_BYTES);
  return `${id}.${base64.encode(sealed)}`;
}

/** Null for a text that nobody can ever open again; fails while the keys can't be read. */
async function open(key: string, stored: string): Promise<string | null> {
  const [, keyId, sealedText] = /^([\w-]+)\.([\w+/]+=*)$/.exec(stored) ?? [];
  if (keyId === undefined || sealedText === undefined) {
    console.warn(`[secrets] "${key}" holds no sealed text.`);
    return null;
  }
  const sealing = await (await openSealingKeys()).get("keys", keyId);
  if (sealing === undefined) {
    // The browser dropped its databases but not its local storage.
    console.warn(`[secrets] The key that opens "${key}" is gone from this device; its text is lost.`);
    return null;
  }
  try {
    const sealed = new Uint8Array(base64.decode(sealedText));
    const text = await crypto.subtle.decrypt(
      { name: CIPHER, iv: sealed.subarray(0, NONCE_BYTES), additionalData: new TextEncoder().encode(key) },
      sealing.key,
      sealed.subarray(NONCE_BYTES),
    );
    return new TextDecoder().decode(text);
  } catch (error) {
    console.warn(`[secrets] The text of "${key}" was damaged or changed:`, error);
    return null;
  }
}

/** Out of the way of what is written next, for whoever may still make sense of it. */
function setAside(key: string, stored: string): void {
  if (localStorage.getItem(key) !== stored) return; // another window wrote meanwhile
  localStorage.setItem(`${key}:unreadable:${Date.now()}`, stored);
  localStorage.removeItem(key);
}

/** Every operation waits for those asked for before it, or an older text could land last. */
const operations = new InOrder();
const inOrder = <T>(operation: () => Promise<T>) => operations.run("secrets", operation);

export const secretStorage: SecretStorage = {
  read: (key) =>
    inOrder(async () => {
      const keyStore = nativeShell()?.keyStore;
      if (keyStore) return keyStore.read(key);
      const stored = localStorage.getItem(key);
      if (stored === null) return null;
      const text = await open(key, stored);
      if (text === null) setAside(key, stored);
      return text;
    }),

  write: (key, text) =>
    inOrder(async () => {
      const keyStore = nativeShell()?.keyStore;
      if (keyStore) return keyStore.write(key, text);
      localStorage.setItem(key, await seal(key, text));
    }),

  remove: (key) =>
    inOrder(async () => {
      const keyStore = nativeShell()?.keyStore;
      if (keyStore) return keyStore.remove(key);
      localStorage.removeItem(key);
    }),

  watch(key, listener) {
    const changed = (event: StorageEvent) => {
      if (event.storageArea !== localStorage || (event.key !== key && event.key !== null)) return;
      const stored = event.key === null ? null : event.newValue;
      inOrder(async () => (stored === null ? null : open(key, stored))).then(listener, (error: unknown) =>
        console.warn(`[secrets] Could not open "${key}" as another window wrote it:`, error),
      );
    };
    window.addEventListener("storage", changed);
    return () => window.removeEventListener("storage", changed);
  },
};
