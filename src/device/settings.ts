import { BehaviorSubject, distinctUntilChanged, map, type Observable, type Subscription } from "rxjs";
import { normalizeRelayUrlList } from "@/lib/relay-url";
import {
  DEFAULT_EXTRA_RELAYS as EXTRA_RELAYS,
  DEFAULT_GIT_INDEX_RELAYS as GIT_INDEX_RELAYS,
  DEFAULT_LOOKUP_RELAYS as LOOKUP_RELAYS,
  DEFAULT_NOSTR_CONNECT_RELAYS as NOSTR_CONNECT_RELAYS,
} from "./built-in-services";

/** Which relays are asked for a repository's issues, patches and comments. */
export type RelayCurationMode = "outbox" | "repo";

export const DEFAULT_EXTRA_RELAYS = normalizeRelayUrlList(EXTRA_RELAYS);
export const DEFAULT_LOOKUP_RELAYS = normalizeRelayUrlList(LOOKUP_RELAYS);
export const DEFAULT_GIT_INDEX_RELAYS = normalizeRelayUrlList(GIT_INDEX_RELAYS);
export const DEFAULT_NOSTR_CONNECT_RELAYS = normalizeRelayUrlList(NOSTR_CONNECT_RELAYS);
const DEFAULT_RELAY_CURATION_MODE: RelayCurationMode = "outbox";

interface PersistOptions<T> {
  serialize?: (value: T) => string;
  deserialize?: (text: string) => T;
  /** While the value equals this one, nothing is stored. */
  defaultValue?: T;
}

/**
 * Fills the subject from local storage and writes every later value back. Storage only follows memory: what
 * another window writes is seen at the next start.
 */
export function persist<T>(
  subject: BehaviorSubject<T>,
  key: string,
  options: PersistOptions<T> = {},
): Subscription | undefined {
  // Even `typeof localStorage` throws where people have blocked the data of websites.
  if (!("localStorage" in globalThis)) return undefined; // outside a browser
  const serialize = options.serialize ?? ((value: T) => JSON.stringify(value));
  const deserialize = options.deserialize ?? ((text: string): T => JSON.parse(text));
  const defaultText = options.defaultValue === undefined ? undefined : serialize(options.defaultValue);

  try {
    const stored = localStorage.getItem(key);
    if (stored !== null) subject.next(deserialize(stored));
  } catch (error) {
    console.warn(`Failed to load ${key} from localStorage:`, error);
    try {
      localStorage.removeItem(key);
    } catch {
      // Storage is blocked altogether; the warning above said so.
    }
  }

  return subject.subscribe((value) => {
    try {
      const text = serialize(value);
      if (text === defaultText) localStorage.removeItem(key);
      else localStorage.setItem(key, text);
    } catch (error) {
      console.warn(`Failed to save ${key} to localStorage:`, error);
    }
  });
}

// Settings are bound to storage as this module loads, so that whatever is made later finds them filled.

/**
 * A list that every window writes as a whole: from an older copy, it would lose what was added in another one. So it
 * also follows what others write.
 */
export function sharedList<T>(
  key: string,
  defaultValue: T[],
  deserialize: (text: string) => T[],
): BehaviorSubject<T[]> {
  const setting = new BehaviorSubject(defaultValue);
  persist(setting, key, { deserialize, defaultValue });
  globalThis.window?.addEventListener("storage", (event) => {
    if (event.storageArea !== localStorage || event.key !== key) return;
    const text = localStorage.getItem(key); // a third window may have written since
    try {
      setting.next(text === null ? defaultValue : deserialize(text));
    } catch (error) {
      console.warn(`Failed to read ${key} as another window wrote it:`, error);
    }
  });
  return setting;
}

const relayListSetting = (key: string, defaultValue: string[]) =>
  sharedList(key, defaultValue, parseRelayList);

function parseRelayList(text: string): string[] {
  const list: unknown = JSON.parse(text);
  if (!Array.isArray(list) || !list.every((entry) => typeof entry === "string")) {
    throw new Error("The stored value is not a list of relays");
  }
  return normalizeRelayUrlList(list);
}

/** The fallback relays. */
export const extraRelaysSetting = relayListSetting("extraRelays", DEFAULT_EXTRA_RELAYS);
export const lookupRelaysSetting = relayListSetting("lookupRelays", DEFAULT_LOOKUP_RELAYS);
export const gitIndexRelaysSetting = relayListSetting("gitIndexRelays", DEFAULT_GIT_INDEX_RELAYS);
export const defaultNostrConnectRelaysSetting = relayListSetting(
  "defaultNostrConnectRelays",
  DEFAULT_NOSTR_CONNECT_RELAYS,
);

export const relayCurationModeSetting = new BehaviorSubject<RelayCurationMode>(DEFAULT_RELAY_CURATION_MODE);
persist(relayCurationModeSetting, "relayCurationMode", {
  serialize: (mode) => mode,
  deserialize: (text) => (text === "outbox" ? "outbox" : "repo"),
  defaultValue: DEFAULT_RELAY_CURATION_MODE,
});

/** True while the list differs from its default; another order counts as different. */
function differsFrom(defaultValue: string[], setting: Observable<string[]>): Observable<boolean> {
  const defaultText = JSON.stringify(defaultValue);
  return setting.pipe(
    map((value) => JSON.stringify(value) !== defaultText),
    distinctUntilChanged(),
  );
}

export const extraRelaysCustomized = differsFrom(DEFAULT_EXTRA_RELAYS, extraRelaysSetting);
export const lookupRelaysCustomized = differsFrom(DEFAULT_LOOKUP_RELAYS, lookupRelaysSetting);
export const gitIndexRelaysCustomized = differsFrom(DEFAULT_GIT_INDEX_RELAYS, gitIndexRelaysSetting);
export const defaultNostrConnectRelaysCustomized = differsFrom(
  DEFAULT_NOSTR_CONNECT_RELAYS,
  defaultNostrConnectRelaysSetting,
);
