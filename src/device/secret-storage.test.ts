/*
 * Runs the sealed secret store against a map that stands for local storage and an IndexedDB kept
 * in memory, which holds the sealing key. Loading the module afresh acts as another window or a
 * restart: both stores are shared, but no module state is, such as the queue of operations. Each
 * test begins with an empty map.
 */
import "fake-indexeddb/auto";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

let stored: Map<string, string>;
const localStorageStub = {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, text: string) => stored.set(key, text),
  removeItem: (key: string) => stored.delete(key),
};

/** Another window of the same browser: its own copy of the module, the same storage. */
async function openWindow() {
  vi.resetModules();
  return (await import("./secret-storage")).secretStorage;
}

beforeEach(() => {
  stored = new Map();
  vi.stubGlobal("localStorage", localStorageStub);
  vi.stubGlobal("window", new EventTarget());
});
afterEach(() => vi.unstubAllGlobals());

test("a secret is sealed in local storage and opens again at the next start", async () => {
  const first = await openWindow();
  expect(await first.read("accounts")).toBeNull();
  await first.write("accounts", "my secret key ✓");
  expect(stored.get("accounts")).not.toContain("secret");
  const second = await openWindow();
  expect(await second.read("accounts")).toBe("my secret key ✓");
  await second.remove("accounts");
  expect(stored.has("accounts")).toBe(false);
});

test("two windows that start at once settle on one key", async () => {
  const [one, two] = [await openWindow(), await openWindow()];
  await Promise.all([one.write("a", "from one"), two.write("b", "from two")]);
  expect([await two.read("a"), await one.read("b")]).toEqual(["from one", "from two"]);
});

test("writes land in the order they were asked for", async () => {
  const storage = await openWindow();
  // Neither write is awaited. Sealing two million characters takes longer than sealing six, so
  // without the queue the older text could land last; the read waits behind both.
  storage.write("accounts", "x".repeat(2_000_000));
  storage.write("accounts", "latest");
  expect(await storage.read("accounts")).toBe("latest");
});

// "mine" seals to 12 + 4 + 16 = 32 bytes (nonce, text, tag), so its base64 ends in one "=". With
// "AAA=" at the end it still decodes, and fails only at decryption. The moved text fails there
// too, because the name "accounts" was sealed in.
test.each([
  ["a text that was moved to another name", (sealed: string) => sealed],
  ["a plain text", () => "[]"],
  ["a damaged text", (sealed: string) => `${sealed.slice(0, -4)}AAA=`],
])("%s is set aside, and makes room for a new one", async (_, damage) => {
  vi.spyOn(console, "warn").mockReturnValue();
  const storage = await openWindow();
  await storage.write("accounts", "mine");
  const unreadable = damage(stored.get("accounts") ?? "");
  stored.set("nwcConnection", unreadable);
  expect(await storage.read("nwcConnection")).toBeNull();
  expect([...stored].find(([key]) => key.startsWith("nwcConnection:"))?.[1]).toBe(unreadable);
  await storage.write("nwcConnection", "new");
  expect(await storage.read("nwcConnection")).toBe("new");
  expect(await storage.read("accounts")).toBe("mine");
});

test("without a database nothing is written in the clear", async () => {
  vi.stubGlobal("indexedDB", {
    open: () => {
      throw new Error("not in private windows");
    },
  });
  const storage = await openWindow();
  // Sealing comes before local storage is touched, so without a key the write fails and the map
  // stays empty.
  await expect(storage.write("accounts", "mine")).rejects.toThrow("not in private windows");
  expect(stored.size).toBe(0);
});

test("changes of other windows are heard, opened and in order", async () => {
  const other = await openWindow();
  const storage = await openWindow();
  const heard: (string | null)[] = [];
  const stop = storage.watch("accounts", (text) => heard.push(text));
  const announce = (newValue: string | null) =>
    window.dispatchEvent(
      Object.assign(new Event("storage"), { storageArea: localStorage, key: "accounts", newValue }),
    );
  await other.write("accounts", "new list");
  // This notice needs decrypting and the next one doesn't: only the queue keeps the null from
  // overtaking it.
  announce(stored.get("accounts") ?? null);
  announce(null);
  await vi.waitFor(() => expect(heard).toEqual(["new list", null]));
  stop();
  announce(null);
  // The read passes through the same queue, so a notice still listened to would have been heard
  // before it returns.
  await storage.read("accounts");
  expect(heard).toHaveLength(2);
});
