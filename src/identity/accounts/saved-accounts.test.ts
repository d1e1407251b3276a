/*
 * Checks how restoreAndPersistAccounts lists, saves and shares accounts, with real account
 * managers running against one in-memory Device. Two places hold the state: device.texts stands
 * for the secret storage, plainStorage for localStorage. Opening a second window on the same
 * device plays a reload or another tab, since it gets a new manager over the same texts. A list
 * write reaches the other managers through their watchers, whereas changes in localStorage reach
 * them only when a test calls tell. Saving runs in the background after a log-in or log-out, so
 * tests wait with settled or vi.waitFor before they look at what is stored.
 */
import { AccountManager, type IAccount } from "applesauce-accounts";
import { ExtensionAccount, NostrConnectAccount, PrivateKeyAccount } from "applesauce-accounts/accounts";
import { ExtensionSigner, NostrConnectSigner, PrivateKeySigner } from "applesauce-signers";
import { NEVER } from "rxjs";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DatabaseNotOpenYetError } from "@/device/object-database";
import type { SecretStorage } from "@/device/secret-storage";
import { toast } from "@/ui/feedback/toast-store";
import { registerAccountTypes } from "./accounts";
import { restoreAndPersistAccounts } from "./saved-accounts";

vi.mock("@/ui/feedback/toast-store", () => ({ toast: vi.fn() }));

/** One device's storage, seen from several windows: each hears of the others' writes. */
class Device {
  /**
   * Outlives the managers, which is what lets a newly opened window find what an earlier one
   * wrote.
   */
  readonly texts = new Map<string, string>();
  /**
   * While false, reads reject but writes would still work. Saving reads the list before it writes,
   * so a locked store also stops the list from being replaced.
   */
  readable = true;
  /**
   * Milliseconds before a write takes effect. Until then readers still get the old text.
   */
  writingTakes = 0;
  /**
   * Set while the database is slow to open. The error that read throws carries this promise, and
   * saving tries again when it settles.
   */
  private answered: Promise<void> | undefined;
  private readonly watchers = new Set<{
    window: object;
    key: string;
    listener: (text: string | null) => void;
  }>();

  /**
   * The window object is only compared by identity, to keep a writer from hearing its own write.
   * Any fresh object will do as another window.
   */
  storageOf(window: object): SecretStorage {
    return {
      read: async (key) => {
        if (!this.readable) throw new Error("The key store is locked");
        if (this.answered) throw new DatabaseNotOpenYetError("No answer", this.answered);
        return this.texts.get(key) ?? null;
      },
      write: async (key, text) => {
        if (this.writingTakes > 0) await new Promise((resolve) => setTimeout(resolve, this.writingTakes));
        // The text is stored before the listeners run, and they run before write resolves. Once a
        // write has been awaited, the other windows have already handled it.
        this.texts.set(key, text);
        for (const watcher of this.watchers) {
          if (watcher.window !== window && watcher.key === key) watcher.listener(text);
        }
      },
      remove: async (key) => void this.texts.delete(key),
      watch: (key, listener) => {
        const watcher = { window, key, listener };
        this.watchers.add(watcher);
        return () => this.watchers.delete(watcher);
      },
    };
  }

  /** Nothing can be read or written until what this gives back is called. */
  keepWaiting(): () => void {
    // The Promise constructor runs its callback at once, so this is assigned before the returned
    // function can be called.
    let resolve: () => void;
    this.answered = new Promise((settle) => {
      resolve = settle;
    });
    return () => {
      // Cleared before the promise settles, or the retry that waits for it would be turned away
      // again.
      this.answered = undefined;
      resolve();
    };
  }

  /**
   * The manager doubles as the window's identity in storageOf. Account types are registered first,
   * because restoring builds accounts from their recorded type.
   */
  async openWindow(): Promise<AccountManager> {
    const manager = new AccountManager();
    registerAccountTypes(manager);
    await restoreAndPersistAccounts(manager, this.storageOf(manager));
    return manager;
  }

  get savedIds(): string[] {
    return JSON.parse(this.texts.get("accounts") ?? "[]").map((record: { id: string }) => record.id);
  }
}

const toasts = () => vi.mocked(toast).mock.calls.map(([{ title }]) => title);
/** As the browser tells a window of what another one wrote. */
const tell = (key: string, newValue: string | null) =>
  window.dispatchEvent(Object.assign(new Event("storage"), { key, newValue, storageArea: localStorage }));
/**
 * Log-in and log-out return before their save is done, so there is no promise to await. Five
 * milliseconds suffice only while writingTakes is 0.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 5));

/**
 * Adding comes before activating, as for a real log-in. Each step starts a save of its own, so one
 * call can lead to two attempts and, when they fail, to two toasts.
 */
function logIn(manager: AccountManager, account: IAccount = PrivateKeyAccount.generateNew()): string {
  manager.addAccount(account);
  manager.setActive(account);
  return account.id;
}

let device: Device;
let plainStorage: Map<string, string>;
beforeEach(() => {
  device = new Device();
  plainStorage = new Map();
  // A new event target for each test keeps storage listeners of earlier managers from hearing this
  // test's events.
  vi.stubGlobal("window", new EventTarget());
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => plainStorage.get(key) ?? null,
    setItem: (key: string, text: string) => plainStorage.set(key, text),
    removeItem: (key: string) => plainStorage.delete(key),
  });
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.spyOn(console, "log").mockImplementation(() => {});
});
afterEach(() => {
  vi.unstubAllGlobals();
  // Calls would otherwise add up across tests, and the check for no toasts at all would see older
  // ones.
  vi.mocked(toast).mockClear();
});

test("who signed in is there again after a reload, and their key never lies in local storage", async () => {
  const account = PrivateKeyAccount.generateNew();
  logIn(await device.openWindow(), account);
  await settled();

  const reloaded = await device.openWindow();
  expect(reloaded.active?.pubkey).toBe(account.pubkey);
  expect(reloaded.active?.id).toBe(account.id);
  // Searches keys and values together, so the secret would be found under whatever name it was
  // stored.
  expect(JSON.stringify([...plainStorage])).not.toContain(account.toJSON().signer.key);
});

test("a remote signer listens again after a reload and signs without a new connect request", async () => {
  const sent: unknown[] = [];
  // The static methods are what signers send and listen through. NEVER stands for a remote side
  // that stays silent.
  NostrConnectSigner.subscriptionMethod = vi.fn(() => NEVER);
  NostrConnectSigner.publishMethod = async (_relays, event) => sent.push(event);
  const remote = PrivateKeyAccount.generateNew();
  const signer = new NostrConnectSigner({ relays: ["wss://relay.example"], remote: remote.pubkey });
  logIn(await device.openWindow(), new NostrConnectAccount(remote.pubkey, signer));
  await settled();

  const restored = (await device.openWindow()).active;
  await settled();
  // The signer made above was never opened here, so the one subscription belongs to the restored
  // account.
  expect(NostrConnectSigner.subscriptionMethod).toHaveBeenCalledTimes(1);
  const signing = restored?.signEvent({ kind: 1, content: "", tags: [], created_at: 1 });
  signing?.catch(() => {}); // nobody answers it here
  // Exactly one event also shows that no connect request went out ahead of the signing request.
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  // NIP-44 derives the same conversation key from either side, so the client's own key and the
  // remote's public key open what the client sent.
  const client = new PrivateKeySigner(signer.signer.key);
  const [request] = sent as { content: string }[];
  expect(JSON.parse(await client.nip44.decrypt(remote.pubkey, request?.content ?? ""))).toMatchObject({
    method: "sign_event",
  });
  // Its address for a confirmation may hold a script, which the toolkit would open.
  if (!(restored instanceof NostrConnectAccount)) throw new Error("It was not restored");
  await expect(restored.signer.onAuth("javascript:alert(1)")).rejects.toThrow("no web page");
  vi.stubGlobal("document", { querySelectorAll: () => [] });
  const open = Object.assign(window, { open: vi.fn() }).open;
  await restored.signer.onAuth("https://signer.example/confirm");
  // The third argument of window.open is its feature string; noopener there denies the signer's
  // page a handle on this one.
  expect(open.mock.lastCall?.[2]).toContain("noopener");
  // Saving must see through the prompts around the signer.
  expect(restored.toJSON().signer).toMatchObject({ remote: remote.pubkey, relays: ["wss://relay.example"] });
});

test("a saved list that cannot be read is never overwritten", async () => {
  const before = logIn(await device.openWindow());
  await settled();

  device.readable = false;
  const manager = await device.openWindow();
  expect(manager.accounts).toEqual([]);
  const meanwhile = logIn(manager);
  await settled();
  // The save failed at its read, before any write, so the old list stands and the wish for the new
  // account stays in memory.
  expect(device.savedIds).toEqual([before]);

  device.readable = true;
  const later = logIn(manager);
  await settled();
  // The first successful read takes over the stored account, then the merge appends both waiting
  // ones: one stored plus two wished makes three.
  expect(device.savedIds).toEqual([before, meanwhile, later]);
  expect(manager.accounts).toHaveLength(3);
});

test("a text that is no list is set aside before a new list takes its place", async () => {
  device.texts.set("accounts", "[{broken");
  const id = logIn(await device.openWindow());
  await settled();
  expect(device.savedIds).toEqual([id]);
  // Only the values are searched, because the key it was moved to ends in the current time.
  expect([...device.texts.values()]).toContain("[{broken");
});

test.each([
  ["readonly", undefined],
  ["ncryptsec", { ncryptsec: "ncryptsec1q" }],
])("an account of the type %s, which nobody can add any more, is still there", async (type, signer) => {
  // JSON.stringify drops an undefined signer, so the readonly record is stored without that field.
  const record = { id: "x1", type, pubkey: "f".repeat(64), signer };
  device.texts.set("accounts", JSON.stringify([record]));
  const { accounts } = await device.openWindow();
  expect(accounts.map(({ pubkey }) => pubkey)).toEqual([record.pubkey]);
});

test("records that this version cannot restore are carried over", async () => {
  const foreign = { id: "x1", type: "from-the-future", pubkey: "f".repeat(64), signer: { secret: "s" } };
  const malformed = { id: "x2", type: "nsec", pubkey: "f".repeat(64), signer: { key: "not hex" } };
  device.texts.set("accounts", JSON.stringify([foreign, malformed]));
  const manager = await device.openWindow();
  const id = logIn(manager);
  await settled();
  // Adding and removing an account rewrites the list twice, and both foreign records must come
  // through each merge in their old order.
  manager.removeAccount(id);
  await settled();
  expect(JSON.parse(device.texts.get("accounts") ?? "")).toEqual([foreign, malformed]);
});

test("who logs out and closes the page in the same moment is forgotten all the same", async () => {
  const manager = await device.openWindow();
  const id = logIn(manager);
  await settled();
  device.readable = false; // the page is gone before its write begins
  manager.removeAccount(id);
  await settled();
  // The sealed list still holds the account; only the id noted in localStorage tells of the
  // log-out.
  expect(device.savedIds).toEqual([id]);

  device.readable = true;
  expect((await device.openWindow()).accounts).toEqual([]);
  await settled();
  expect(device.savedIds).toEqual([]);
  // The note of removed ids goes once the list has been written without them. Kept longer, it
  // would count as a removal again at the next start.
  expect([...plainStorage.keys()]).toEqual(["active-account"]);
});

test("an account that is replaced by a newer connection of the same id stays saved", async () => {
  const manager = await device.openWindow();
  const id = logIn(manager);
  // No wait before the next log-in: both changes fall on one id, and the later wish to save must
  // replace the earlier one to remove.
  manager.removeAccount(id);
  const renewed = Object.assign(PrivateKeyAccount.generateNew(), { id });
  logIn(manager, renewed);
  await settled();
  expect((await device.openWindow()).active?.pubkey).toBe(renewed.pubkey);
});

test("a remote signer that was connected anew in one window is the one that all others use and save", async () => {
  NostrConnectSigner.subscriptionMethod = () => NEVER;
  NostrConnectSigner.publishMethod = async () => {};
  const remote = PrivateKeyAccount.generateNew();
  const connect = () =>
    new NostrConnectAccount(
      remote.pubkey,
      new NostrConnectSigner({ relays: ["wss://relay.example"], remote: remote.pubkey }),
    );
  const [one, other] = [await device.openWindow(), await device.openWindow()];
  const first = connect();
  logIn(one, first);
  await settled();
  const renewed = connect();
  // The shared id makes this a new connection of the same account rather than a second account.
  renewed.id = first.id;
  one.removeAccount(first);
  logIn(one, renewed);
  await settled();
  expect(other.getAccount(first.id)?.toJSON()).toEqual(renewed.toJSON());

  logIn(other);
  await settled();
  // The other window's own save must not put the first connection back. The JSON round trip drops
  // undefined fields, as storing does.
  expect(JSON.parse(device.texts.get("accounts") ?? "")[0]).toEqual(
    JSON.parse(JSON.stringify(renewed.toJSON())),
  );
});

test("an account that another window's older list leaves out right after it was saved is saved again", async () => {
  const [one, other] = [await device.openWindow(), {}];
  const id = logIn(one);
  await settled();
  // Arrives well within the two seconds in which a missing, just saved account counts as lost
  // rather than removed.
  await device.storageOf(other).write("accounts", "[]");
  await settled();
  expect(device.savedIds).toEqual([id]);
});

test("an account that was saved just now and removed in another window stays forgotten", async () => {
  const [one, other] = [await device.openWindow(), await device.openWindow()];
  const id = logIn(one);
  await settled();
  other.removeAccount(id);
  // Comes before the new list, because the removal is still being written. Without it the first
  // window would take the account for lost and save it again.
  tell("removed-accounts", id);
  await settled();
  expect(device.savedIds).toEqual([]);
});

test("a full device still forgets who logs out", async () => {
  const manager = await device.openWindow();
  const id = logIn(manager);
  await settled();
  // Now the removed id can't be noted in localStorage, so the log-out rests on the wish in memory
  // and the sealed list.
  localStorage.setItem = () => {
    throw new Error("QuotaExceededError");
  };
  manager.removeAccount(id);
  await settled();
  expect(device.savedIds).toEqual([]);
});

test("who signs in reads that this device can't keep it", async () => {
  const manager = await device.openWindow();
  device.readable = false;
  logIn(manager);
  await settled();
  // Contains rather than equals, since both saves of one log-in fail and may each say so.
  expect(toasts()).toContain("This device can't keep who is signed in");
});

test("a browser that opens its database late still tells who was signed in, and saves who signs in", async () => {
  const before = logIn(await device.openWindow());
  await settled();
  let answer = device.keepWaiting();
  const manager = await device.openWindow();
  expect(manager.active).toBeUndefined();
  answer();
  // The retry after the late answer is what lists the saved account. The remembered id survived
  // until then because the initial lack of an active account isn't written down.
  await vi.waitFor(() => expect(manager.active?.id).toBe(before));

  answer = device.keepWaiting();
  const later = logIn(manager);
  await settled();
  // A database that is merely late is no failure, so nobody is told yet.
  expect(toasts()).toEqual([]);
  answer();
  await vi.waitFor(() => expect(device.savedIds).toEqual([before, later]));
  // Compared as sets because each of the two retried saves may report success.
  expect(new Set(toasts())).toEqual(new Set(["This device has saved who signed in"]));
});

test("an active account that can't be restored leaves nobody active", async () => {
  const record = { id: "x1", type: "from-the-future", pubkey: "f".repeat(64) };
  device.texts.set("accounts", JSON.stringify([record]));
  localStorage.setItem("active-account", "x1");
  expect((await device.openWindow()).active).toBeUndefined();
  // The id is in the stored list, so no other window can still be about to deliver it, and the
  // remembered choice is cleared.
  expect(localStorage.getItem("active-account")).toBe("");
});

test("who signed in with an extension is there on the next page, though the first was gone before it had saved them", async () => {
  const one = await device.openWindow();
  device.readable = false;
  const id = logIn(one, new ExtensionAccount("e".repeat(64), new ExtensionSigner()));
  await settled();
  device.readable = true;
  // The device holds no list at this point, so the account can only come from what the first page
  // left in localStorage.
  expect((await device.openWindow()).active?.id).toBe(id);
  await settled();
  expect(device.savedIds).toEqual([id]);
  expect([...plainStorage.keys()]).toEqual(["active-account"]);
});

test("a window that opens while another one saves who signed in waits for that, and signs nobody out", async () => {
  const one = await device.openWindow();
  const signingOut = vi.fn();
  device.writingTakes = 50;
  const id = logIn(one);
  // active$ emits its current value on subscribing, so this must follow the log-in or signingOut
  // would be called straight away.
  one.active$.subscribe((account) => account ?? signingOut());
  // The first read finds no list but a remembered id. The window then waits its turn behind the 50
  // ms write and reads again.
  expect((await device.openWindow()).active?.id).toBe(id);
  device.writingTakes = 0;

  // A key that was never saved is gone with its page; that somebody had signed in stays known until they come back.
  plainStorage.set("active-account", "never saved");
  const later = await device.openWindow();
  expect(later.active).toBeUndefined();
  expect(localStorage.getItem("active-account")).toBe("never saved");
  const next = logIn(later);
  expect(localStorage.getItem("active-account")).toBe(next);
  expect(signingOut).not.toHaveBeenCalled();
  await settled();
});

test("windows share new accounts, and what one forgets no other brings back", async () => {
  const [one, other] = [await device.openWindow(), await device.openWindow()];
  const shared = logIn(one);
  await settled();
  expect(other.accounts.map(({ id }) => id)).toEqual([shared]);

  one.removeAccount(shared);
  await settled();
  // The other window hasn't heard yet who logged out; its next write must not save the key again.
  const added = logIn(other, new ExtensionAccount("e".repeat(64), new ExtensionSigner()));
  await settled();
  // The second window still lists the shared account but has no wish for it, so the merge leaves
  // it out.
  expect(device.savedIds).toEqual([added]);

  // Unless somebody there goes back to it.
  other.setActive(shared);
  await settled();
  expect(device.savedIds).toEqual([added, shared]);
});

test("who logs out in one window can't be chosen in another, unless their signer was only connected anew", async () => {
  const [one, other] = [await device.openWindow(), await device.openWindow()];
  const [leaving, renewing] = [logIn(one), logIn(one)];
  await settled();
  expect(other.accounts).toHaveLength(2);
  for (const id of [leaving, renewing]) {
    one.removeAccount(id);
    tell("removed-accounts", id);
  }
  logIn(one, Object.assign(PrivateKeyAccount.generateNew(), { id: renewing }));
  await settled();
  // The new list decides: an id announced as removed is dropped only if that list lacks it too.
  expect(other.accounts.map(({ id }) => id)).toEqual([renewing]);
});

test("another window's choice of account is followed, also when it arrives before the account", async () => {
  const manager = await device.openWindow();
  const account = PrivateKeyAccount.generateNew();
  tell("active-account", account.id);
  expect(manager.active).toBeUndefined();
  // Awaiting this write is enough without settled, because the listener activates the awaited
  // account before write resolves.
  await device.storageOf({}).write("accounts", JSON.stringify([account.toJSON()]));
  expect(manager.active?.id).toBe(account.id);
  tell("active-account", "");
  expect(manager.active).toBeUndefined();
  expect(manager.accounts).toHaveLength(1);
});
