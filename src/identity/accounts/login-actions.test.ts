/*
 * Drives the ways to sign in against a fresh account manager and checks who ends up active and how
 * many accounts there are. Keys and encryption are real; what lies beyond them is faked: the
 * browser extension by a stubbed window, the relay by a stream that a small remote signer answers
 * on. The invitation tests start signing in first, then let that signer send its answer, and only
 * then await the result.
 */
import { AccountManager } from "applesauce-accounts";
import { NostrConnectSigner, PrivateKeySigner } from "applesauce-signers";
import { nsecEncode } from "nostr-tools/nip19";
import { Subject } from "rxjs";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { registerAccountTypes } from "./accounts";
import { createLoginActions, createNostrConnectSigner, type LoginActions } from "./login-actions";

let manager: AccountManager;
let login: LoginActions;

beforeEach(() => {
  manager = new AccountManager();
  registerAccountTypes(manager);
  // Signing in waits for the saved accounts before it changes anything; here they count as
  // restored from the start.
  login = createLoginActions(manager, Promise.resolve());
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // An invitation carries the page's origin in its address, so creating one needs a location.
  vi.stubGlobal("location", { origin: "https://client.example" });
});

const ada = new PrivateKeySigner();
const adasKey = nsecEncode(ada.key);

test("the same person and way give the same account, another way a second one", async () => {
  await login.nsec(adasKey);
  const first = manager.active;
  // Otherwise the first account would still be active, and the next check would pass even if
  // signing in again did nothing.
  manager.clearActive();
  await login.nsec(adasKey);
  expect(manager.active).toBe(first);
  expect(manager.accounts).toHaveLength(1);

  // A private key signer has the methods an extension offers, so the same person now comes in
  // another way. Accounts match only if key, type and package agree, hence a second one.
  vi.stubGlobal("window", { nostr: ada });
  await login.extension();
  expect(manager.accounts.map(({ type }) => type)).toEqual(["nsec", "extension"]);
  expect(manager.active?.type).toBe("extension");
});

test("an answer that comes after the dialog was closed signs nobody in", async () => {
  // The promise runs its callback at once, so this placeholder is replaced before anybody calls
  // it.
  let approve = (_: string) => {};
  const approval = new Promise<string>((resolve) => {
    approve = resolve;
  });
  vi.stubGlobal("window", { nostr: { getPublicKey: () => approval } });
  const dialog = new AbortController();
  const signingIn = login.extension(dialog.signal);
  dialog.abort();
  await login.nsec(adasKey);
  // By now the dialog is closed and Ada is signed in. The late key still reaches activate, which
  // sees the aborted signal and throws before it touches the manager.
  approve("b".repeat(64));
  await expect(signingIn).rejects.toThrow();
  expect(manager.accounts.map(({ type }) => type)).toEqual(["nsec"]);
});

test("a mistyped key is neither accepted nor repeated in the browser's log", async () => {
  // Swapping the last letter between q and p always changes it, and the checksum no longer fits.
  const mistyped = `${adasKey.slice(0, -1)}${adasKey.endsWith("q") ? "p" : "q"}`;
  await expect(login.nsec(mistyped)).rejects.toThrow("Invalid secret key");
  // The slice skips the "nsec1" prefix and takes 15 characters of the key itself, enough to notice
  // if the text were quoted.
  expect(JSON.stringify(vi.mocked(console.warn).mock.calls)).not.toContain(mistyped.slice(5, 20));
});

test("a bunker address without a relay leads nowhere", async () => {
  await expect(login.bunker(`bunker://${"a".repeat(64)}`)).rejects.toThrow(
    "Failed to connect to remote signer",
  );
});

describe("an invitation", () => {
  /** A signer app that answers whatever the client asks, over a relay that is a stream. */
  function remoteSigner(holder: PrivateKeySigner) {
    // Everything the signer sends arrives through this one stream, whichever relay was named. Its
    // own key differs from the holder's, as the app's connection and the person it signs for are
    // two identities.
    const relay = new Subject<Awaited<ReturnType<PrivateKeySigner["signEvent"]>>>();
    const own = new PrivateKeySigner();
    NostrConnectSigner.subscriptionMethod = () => relay;
    const send = async (client: string, answer: object) => {
      const content = await own.nip44.encrypt(client, JSON.stringify(answer));
      relay.next(await own.signEvent({ kind: 24133, created_at: 1, tags: [["p", client]], content }));
    };
    NostrConnectSigner.publishMethod = async (_relays, event) => {
      const { id, method } = JSON.parse(await own.nip44.decrypt(event.pubkey, event.content));
      // Other requests get no answer; signing in through an invitation asks only for the public
      // key.
      if (method === "get_public_key") await send(event.pubkey, { id, result: await holder.getPublicKey() });
    };
    return { send };
  }

  test("is answered only by who knows its secret", async () => {
    const { send } = remoteSigner(ada);
    const pending = createNostrConnectSigner("test", ["wss://relay.example"]);
    // Not awaited yet, since it settles only after the right answer has been sent below.
    const signingIn = login.nostrconnect(pending, new AbortController().signal);
    await send(pending.signer.clientPubkey, { id: "1", result: "ack" });
    await send(pending.signer.clientPubkey, { id: "2", result: "guessed" });
    // Decrypting takes a few turns of the event loop. The pause makes sure that both answers were
    // looked at and turned down, not merely still waiting.
    await new Promise((resolve) => setTimeout(resolve, 20));
    expect(pending.signer.remote).toBeUndefined();

    await send(pending.signer.clientPubkey, { id: "3", result: pending.signer.connectSecret });
    await signingIn;
    expect(manager.active?.pubkey).toBe(await ada.getPublicKey());
  });

  test("keeps its connection when the dialog that showed it closes", async () => {
    const { send } = remoteSigner(ada);
    const pending = createNostrConnectSigner("test", ["wss://relay.example"]);
    const dialog = new AbortController();
    const signingIn = login.nostrconnect(pending, dialog.signal);
    await send(pending.signer.clientPubkey, { id: "1", result: pending.signer.connectSecret });
    await signingIn;
    // The signer was given a controller of its own, and the dialog's listener was removed on
    // success, so this abort no longer reaches it.
    dialog.abort();
    expect(pending.signer).toMatchObject({ listening: true, isConnected: true });
  });

  test("accepted by a signer known before renews its connection, in the same account", async () => {
    const ids: (string | undefined)[] = [];
    // Each round has a new signer app and a new client key for the same person. The second account
    // takes over the first one's id and replaces it, so the id stays while the connection is the
    // latest.
    for (const _ of [1, 2]) {
      const { send } = remoteSigner(ada);
      const pending = createNostrConnectSigner("test", ["wss://relay.example"]);
      const signingIn = login.nostrconnect(pending, new AbortController().signal);
      await send(pending.signer.clientPubkey, { id: "1", result: pending.signer.connectSecret });
      await signingIn;
      ids.push(manager.active?.id);
      expect(manager.active?.signer.clientPubkey).toBe(pending.signer.clientPubkey);
    }
    expect(ids[0]).toBe(ids[1]);
    expect(manager.accounts).toHaveLength(1);
  });

  test("that is withdrawn ends the wait", async () => {
    // Called for its effect alone: it puts the faked relay in place, and nobody ever answers on
    // it.
    remoteSigner(ada);
    const dialog = new AbortController();
    const signingIn = login.nostrconnect(
      createNostrConnectSigner("test", ["wss://relay.example"]),
      dialog.signal,
    );
    dialog.abort();
    await expect(signingIn).rejects.toThrow("Aborted");
    expect(manager.accounts).toEqual([]);
  });
});
