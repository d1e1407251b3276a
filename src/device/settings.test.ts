/*
 * Checks how settings load from local storage, are written back and follow other windows. The
 * settings bind to storage while their module loads, so a test fills the map first and imports
 * afterwards, and the module cache is emptied before each test. What a test sees in the map right
 * after an import is already the text written back, since subscribing to a subject saves its
 * current value at once.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

let stored: Map<string, string>;

beforeEach(() => {
  stored = new Map();
  vi.resetModules();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
    removeItem: (key: string) => stored.delete(key),
  });
});
afterEach(() => vi.unstubAllGlobals());

test("stored relays load in normal form, and what equals the default is not kept", async () => {
  const { DEFAULT_EXTRA_RELAYS } = await import("./settings");
  // The first import served only to learn the defaults, and its settings are already bound to an
  // empty map. Without this reset the second import would return the same module and never read
  // the texts stored below.
  vi.resetModules();
  stored.set("extraRelays", JSON.stringify(DEFAULT_EXTRA_RELAYS.map((url) => `${url.toUpperCase()}/`)));
  stored.set("lookupRelays", '["wss://A.example/","wss://a.example"]');
  const settings = await import("./settings");
  expect(settings.extraRelaysSetting.value).toEqual(DEFAULT_EXTRA_RELAYS);
  expect(stored.has("extraRelays")).toBe(false);
  expect(settings.lookupRelaysSetting.value).toEqual(["wss://a.example"]);
  expect(stored.get("lookupRelays")).toBe('["wss://a.example"]');
});

// The first text is no JSON, the second is no array, and the third is an array of something other
// than strings. Each makes the parser throw, which drops the stored entry and leaves the default
// in place.
test.each(["{broken", '{"a":1}', "[1]"])("the stored list %s gives way to the default", async (text) => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  stored.set("gitIndexRelays", text);
  const settings = await import("./settings");
  expect(settings.gitIndexRelaysSetting.value).toEqual(settings.DEFAULT_GIT_INDEX_RELAYS);
  expect(stored.has("gitIndexRelays")).toBe(false);
  expect(warn).toHaveBeenCalledWith("Failed to load gitIndexRelays from localStorage:", expect.anything());
});

test("plain texts are read strictly", async () => {
  stored.set("relayCurationMode", "Outbox");
  stored.set("theme", "blue");
  const settings = await import("./settings");
  const theme = await import("./theme");
  // "Outbox" is not exactly "outbox", so it is read as "repo". That differs from the default and
  // is therefore stored again, while the theme falls back to its default and leaves no entry.
  expect(settings.relayCurationModeSetting.value).toBe("repo");
  expect(stored.get("relayCurationMode")).toBe("repo");
  expect(theme.themeSetting.value).toBe("system");
  expect(stored.has("theme")).toBe(false);
});

test("storage that refuses writes costs nothing but a warning", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const settings = await import("./settings");
  vi.spyOn(localStorage, "setItem").mockImplementation(() => {
    throw new Error("full");
  });
  settings.extraRelaysSetting.next(["wss://mine.example"]);
  expect(settings.extraRelaysSetting.value).toEqual(["wss://mine.example"]);
  expect(warn).toHaveBeenCalledWith("Failed to save extraRelays to localStorage:", expect.anything());
});

test("relays that were added in another window stay when this one adds its own", async () => {
  const window = new EventTarget();
  // The listener for other windows is attached while the settings load, so the window has to exist
  // before the import.
  vi.stubGlobal("window", window);
  const { extraRelaysSetting, DEFAULT_EXTRA_RELAYS } = await import("./settings");
  const tell = (text?: string) => {
    if (text) stored.set("extraRelays", text);
    else stored.delete("extraRelays");
    // The map is changed before the event goes out, because the listener takes the text from
    // storage and not from the event.
    window.dispatchEvent(
      Object.assign(new Event("storage"), { key: "extraRelays", storageArea: localStorage }),
    );
  };
  tell('["wss://theirs.example"]');
  extraRelaysSetting.next([...extraRelaysSetting.value, "wss://ours.example"]);
  expect(stored.get("extraRelays")).toBe('["wss://theirs.example","wss://ours.example"]');
  tell();
  expect(extraRelaysSetting.value).toEqual(DEFAULT_EXTRA_RELAYS);
});

test("another order of the default relays counts as customised", async () => {
  const settings = await import("./settings");
  const seen: boolean[] = [];
  settings.extraRelaysCustomized.subscribe((customized) => seen.push(customized));
  settings.extraRelaysSetting.next([...settings.DEFAULT_EXTRA_RELAYS].reverse());
  settings.extraRelaysSetting.next([...settings.DEFAULT_EXTRA_RELAYS]);
  // Subscribing yields the first false. The reversed list has another JSON text, hence true; the
  // copy in default order is a new array with the same text, hence false again.
  expect(seen).toEqual([false, true, false]);
});

test.each([
  ["dark", ["light", "dark", "system"]],
  ["light", ["dark", "light", "system"]],
] as const)("on a %s system the theme button goes round, first to the other look", async (scheme, modes) => {
  const { cycleTheme, systemColorScheme, themeSetting } = await import("./theme");
  systemColorScheme.next(scheme);
  // Three presses from "system" lead back to it. On a dark system "light" comes first, as "dark"
  // would change nothing to the eye.
  const met = modes.map(() => {
    cycleTheme();
    return themeSetting.value;
  });
  expect(met).toEqual(modes);
});
