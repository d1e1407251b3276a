/*
 * Runs the wallet code against a test relay and a simulated wallet, with secret storage replaced
 * by a map. The tests share that map and the module's subjects, so the one that stores a
 * connection also clears it. The other two build their wallets directly and store nothing.
 */
import { generateSecretKey } from "nostr-tools/pure";
import { expect, it, vi } from "vitest";
import { startRelay } from "@/nostr/test-relays";
import { Wallet } from "../../../world/wallet";
import { LightningWallet } from "./lightning-wallet";
import { clearNwcConnection, nwcConnectionSetting } from "./stored-wallet";
import { setNwcConnection, walletConnection } from "./wallet-connection";

/**
 * Hoisted because vi.mock is moved above the imports, and wallet-connection reads the storage as
 * soon as it loads.
 */
const stored = vi.hoisted(() => new Map<string, string>());
vi.mock("@/device/secret-storage", () => ({
  secretStorage: {
    read: async (key: string) => stored.get(key) ?? null,
    write: async (key: string, text: string) => stored.set(key, text),
    remove: async (key: string) => stored.delete(key),
    // Reports no change, so after the first read the setting moves only by the tests' own calls.
    watch: () => () => {},
  },
}));

async function openWallet(name: string) {
  const { relay, url } = await startRelay();
  return { url, wallet: new Wallet(name, relay, url) };
}

it("keeps a pasted wallet, pays with it, and tells why it doesn't pay", async () => {
  const { wallet } = await openWallet("pasted");
  await setNwcConnection(wallet.connectionString);
  expect([...stored.values()]).toEqual([wallet.connectionString]);
  expect(walletConnection.value?.service).toBe(wallet.pubkey);

  await walletConnection.value?.pay("lnbc1", 5000);
  expect(wallet.paid).toEqual(["lnbc1"]);
  wallet.refuses = "INSUFFICIENT_BALANCE";
  await expect(walletConnection.value?.pay("lnbc2", 5000)).rejects.toMatchObject({
    code: "INSUFFICIENT_BALANCE",
  });

  // Each text must fail before the write, which is why the earlier connection is still in place
  // afterwards.
  for (const text of ["", "hello", wallet.connectionString.slice(0, -2), "nostr+walletconnect://abc"])
    await expect(setNwcConnection(text)).rejects.toThrow();
  expect(nwcConnectionSetting.value).toBe(wallet.connectionString);

  await clearNwcConnection();
  expect(stored.size).toBe(0);
  expect(walletConnection.value).toBeUndefined();
});

it("pairs with a wallet that reads its offer, and pays with the connection that comes of it", async () => {
  const { url, wallet } = await openWallet("paired");
  const offer = new LightningWallet({ relays: [url], secret: generateSecretKey() });
  // Begun but not awaited: it can't settle until the wallet has accepted the offer below.
  const paired = offer.waitForService();
  wallet.accept(offer.getAuthURI({ methods: ["pay_invoice"] }));
  expect(await paired).toBe(wallet.pubkey);
  await LightningWallet.fromConnectionString(offer.connectURI ?? "").pay("lnbc3", 5000);
  expect(wallet.paid).toEqual(["lnbc3"]);
});

it("stays calm while a relay's address is being typed", async () => {
  // What the field holds halfway through typing. No wallet can answer there, so it is the abort
  // that has to end the wait.
  const offer = new LightningWallet({ relays: ["wss:/"], secret: generateSecretKey() });
  const leaving = new AbortController();
  const waiting = offer.waitForService(leaving.signal);
  leaving.abort();
  await expect(waiting).rejects.toThrow();
});
