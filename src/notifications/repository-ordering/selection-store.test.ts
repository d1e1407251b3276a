/*
 * Tests the store against a storage made from a map, which can be shared between stores or made to
 * refuse writing. No store hears of changes by others, so what one learns of another comes from
 * reading the cache.
 */
import { NEVER } from "rxjs";
import { expect, it } from "vitest";
import { RepoSelectionStore } from "./selection-store";

const garden = `30617:${"1".repeat(64)}:garden` as const;
const cacheKey = "brambleport:repo-selections:v3:ada:cache";

function openStore(texts: Map<string, string>, isFull = false) {
  const storage: Storage = {
    length: 0,
    key: () => null,
    getItem: (key) => texts.get(key) ?? null,
    setItem: (key, text) => {
      if (isFull) throw new Error("QuotaExceededError");
      texts.set(key, text);
    },
    removeItem: () => {},
    clear: () => {},
  };
  return new RepoSelectionStore("ada", { storage, changesOfOtherWindows$: NEVER });
}

const countsOf = (store: RepoSelectionStore) =>
  Object.values(store.document$.value.r[garden] ?? {}).map(([hundredths]) => hundredths);

// A single [110] shows that both openings went to one device id, which the store keeps in memory
// once the cache can't be written.
it("counts on in memory where nothing can be stored, and never overwrites what it can't read", () => {
  const unknown = new Map([[cacheKey, '{"v":4}']]);
  for (const store of [openStore(unknown), openStore(new Map(), true)]) {
    store.record(garden);
    store.record(garden);
    expect(countsOf(store)).toEqual([110]);
  }
  expect(unknown.get(cacheKey)).toBe('{"v":4}');
});

it("two windows of a device count together", () => {
  const texts = new Map<string, string>();
  // Both open before anything is recorded, so the second must reread the cache while recording to
  // reach 110.
  const [one, other] = [openStore(texts), openStore(texts)];
  one.record(garden);
  other.record(garden);
  expect(countsOf(other)).toEqual([110]);
});
