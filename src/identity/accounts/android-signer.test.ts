/*
 * Runs the Android signer and its account against a faked plugin on a stubbed window. The fake
 * signs with a real key made for this run, so the signature check in the signer does real work.
 * Its methods are mocks, rebuilt before each test, which lets the tests count how often the signer
 * app is asked for the key.
 */
import { npubEncode } from "nostr-tools/nip19";
import { finalizeEvent, generateSecretKey, getPublicKey } from "nostr-tools/pure";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { NativeSignerPlugin } from "@/device/native-shell";
import { AndroidNativeAccount, AndroidNativeSigner } from "./android-signer";

const key = generateSecretKey();
const pubkey = getPublicKey(key);
const note = { kind: 1, content: "hello", tags: [], created_at: 1_700_000_000 };
let plugin: NativeSignerPlugin;

beforeEach(() => {
  const cipher = vi.fn(async (_app: string, text: string) => ({ result: `sealed ${text}` }));
  plugin = {
    listSignerApps: async () => ({ apps: [{ packageName: "signer.app" }] }),
    setPackageName: vi.fn(async () => {}),
    getPublicKey: vi.fn(async () => ({ npub: npubEncode(pubkey) })),
    signEvent: vi.fn(async (_app: string, json: string) => {
      // Parsing gives a fresh object, and signing it computes the id anew. That id equals the one
      // the signer hashed because key belongs to pubkey.
      const signed = finalizeEvent(JSON.parse(json), key);
      return { id: signed.id, signature: signed.sig };
    }),
    nip04Encrypt: cipher,
    nip04Decrypt: cipher,
    nip44Encrypt: cipher,
    nip44Decrypt: cipher,
  };
  vi.stubGlobal("window", { brambleportShell: { platform: "android", signer: plugin } });
});
afterEach(() => vi.unstubAllGlobals());

test("a new account asks the signer app for its key once, then signs as that person", async () => {
  const account = await AndroidNativeAccount.fromApp({ packageName: "signer.app" });
  const signed = await account.signEvent({ ...note });

  expect(signed).toMatchObject({ ...note, pubkey });
  // Signing needs the key as well, but finds the one that fromApp left in the same signer.
  expect(plugin.getPublicKey).toHaveBeenCalledTimes(1);
  await expect(account.nip44?.encrypt(pubkey, "text")).resolves.toBe("sealed text");
});

test("a restored account keeps its id and signs without asking for the key again", async () => {
  const saved = (await AndroidNativeAccount.fromApp({ packageName: "signer.app" })).toJSON();
  // Creating the account above has already asked for the key once. Without forgetting that call
  // the last check would fail.
  vi.mocked(plugin.getPublicKey).mockClear();

  const restored = AndroidNativeAccount.fromJSON(JSON.parse(JSON.stringify(saved)));
  await restored.signEvent({ ...note });

  expect(restored.id).toBe(saved.id);
  expect(plugin.setPackageName).toHaveBeenCalledWith("signer.app");
  expect(plugin.getPublicKey).not.toHaveBeenCalled();
});

test("an event that comes back with a wrong signature is refused", async () => {
  // The id is echoed back correctly, so the signature alone is what gets the event refused.
  vi.mocked(plugin.signEvent).mockImplementation(async (_app, _json, id) => ({
    id,
    signature: "0".repeat(128),
  }));
  await expect(new AndroidNativeSigner("signer.app", pubkey).signEvent(note)).rejects.toThrow(
    "Invalid signature",
  );
});
