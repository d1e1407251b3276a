/*
 * Runs the local event cache against an in-memory IndexedDB. Each start() loads the modules afresh
 * while the database stays, which is how a test tells what was written to the device from what was
 * merely remembered. The tests write events, often start again, and then ask with Nostr filters.
 * They cover look-ups, replaceable versions, private events, remembered signature checks,
 * deletions, pruning and a device without storage.
 */
import "fake-indexeddb/auto";
import { isFromCache, type NostrEvent, verifiedSymbol } from "applesauce-core/helpers/event";
import { IDBFactory } from "fake-indexeddb";
import { beforeEach, expect, test, vi } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { person } from "../../world/people";

const ada = person("ada");
const ben = person("ben");

/** The module as the next start of the page finds it: fresh memory, the same device. */
async function start() {
  // Without the reset the imports below would return the modules already loaded, with all that
  // they remember. Both are imported after it, so the cache and the test share one registry of
  // private events.
  vi.resetModules();
  const registry = await import("./private-repository-registry");
  return { ...(await import("./local-event-cache")), ...registry };
}
const ids = (events: NostrEvent[]) => events.map((event) => event.id);

beforeEach(() => {
  // An empty device for each test. start() leaves it alone, so what one start writes the next one
  // finds.
  globalThis.indexedDB = new IDBFactory();
});

test("events come back by id, by any single-letter tag and by author, newest first, at the next start", async () => {
  const root = "e".repeat(64);
  const old = ada.sign({
    kind: 1111,
    created_at: 100,
    tags: [
      ["E", root],
      ["K", "1621"],
    ],
  });
  const recent = ada.sign({
    kind: 1111,
    created_at: 200,
    tags: [
      ["E", root],
      ["c", "abc"],
    ],
  });
  const other = ben.sign({
    kind: 1621,
    created_at: 150,
    tags: [
      ["t", "bug"],
      ["title", "x"],
    ],
  });
  // Written in one start and read in another, so the answers must come from the database.
  await (await start()).addEventsToLocalCache([old, recent, other]);
  const { localCacheRequest } = await start();
  // Each row holds a request and what it should give, newest first. Conditions within one filter
  // must all hold, while several filters add up. Both "since" and "until" include their own
  // second: the event of 150 is found with since 150, the one of 100 with until 100. A text search
  // gives nothing.
  const table: [Parameters<typeof localCacheRequest>[0], NostrEvent[]][] = [
    [[{ ids: [old.id, other.id] }], [other, old]],
    [[{ "#E": [root] }], [recent, old]],
    [[{ "#E": [root], limit: 1 }], [recent]],
    [[{ "#E": [root], "#c": ["abc"] }], [recent]],
    [[{ "#K": ["1621"] }], [old]],
    [[{ kinds: [1621], "#t": ["bug", "idea"] }], [other]],
    [[{ authors: [ada.pubkey], kinds: [1111], limit: 1 }], [recent]],
    [[{ authors: [ada.pubkey], until: 150 }], [old]],
    [[{ kinds: [1111, 1621], since: 150, until: 199 }], [other]],
    [[{ since: 150 }], [recent, other]],
    [
      [{ kinds: [1621] }, { "#E": [root], until: 100 }],
      [other, old],
    ],
    [[{ search: "x" }], []],
    [[{ ids: [old.id], kinds: [1] }], []],
  ];
  for (const [filters, expected] of table) {
    // The filters stand on both sides so that a failure shows which row it was.
    expect([filters, ids(await localCacheRequest(filters))]).toEqual([filters, ids(expected)]);
  }
});

test("the newest few of very many are found without reading them all", async () => {
  const { addEventsToLocalCache, localCacheRequest } = await start();
  const many = Array.from({ length: 600 }, (_, i) => {
    const tags = [
      ["P", ada.pubkey],
      ["K", i % 3 === 0 ? "1621" : "1618"],
    ];
    // 7 and 600 have no common factor, so each date from 0 to 599 occurs exactly once, and not in
    // the order of writing. The order of the results is therefore never a matter of chance.
    return sampleEvent({ kind: i % 2 ? 1111 : 1, created_at: (i * 7) % 600, tags });
  });
  await addEventsToLocalCache(many);
  // Every third event has the wanted "K", and its date is a multiple of 3 too. Up to 500 that
  // makes 167 matches, dated 0 to 498, of which the newest ten are 498 down to 471.
  const wanted = { kinds: [1111, 1], "#P": [ada.pubkey], "#K": ["1621"], until: 500 };
  const readValues = vi.spyOn(IDBIndex.prototype, "getAll");
  const newest = await localCacheRequest([{ ...wanted, limit: 10 }]);
  // Asked before the request without a limit below, which may well read values in bulk.
  expect(readValues).not.toHaveBeenCalled();
  expect(newest).toHaveLength(10);
  expect(ids(newest)).toEqual(ids(await localCacheRequest([wanted])).slice(0, 10));
});

test("of a replaceable event only the newest version is kept, whichever arrives last", async () => {
  const { addEventsToLocalCache, localCacheRequest } = await start();
  const version = (created_at: number) => ada.sign({ kind: 30617, created_at, tags: [["d", "garden"]] });
  const [first, second, third] = [version(1), version(2), version(3)];
  // The older version comes second within the same batch and must not replace the newer one.
  await addEventsToLocalCache([second, first]);
  expect(ids(await localCacheRequest([{ ids: [second.id] }]))).toEqual([second.id]);
  await addEventsToLocalCache([third]);
  // A relay may serve an outdated version again after the newest has been stored.
  await addEventsToLocalCache([second]);
  expect(ids(await localCacheRequest([{ kinds: [30617], "#d": ["garden"] }]))).toEqual([third.id]);
});

test("nothing private is written, and what became private later is not given out", async () => {
  const { addEventsToLocalCache, localCacheRequest, markEventPrivate, markPrivateCoordinate } = await start();
  const coordinate = `30617:${ada.pubkey}:vault` as const;
  const early = ada.sign({ kind: 1 });
  await addEventsToLocalCache([early]);
  // Marked only after it was written, so reading has to hold it back.
  markEventPrivate(early);
  markPrivateCoordinate(coordinate);
  // Private through the repository that its "a" tag names, without being marked itself.
  const late = ada.sign({ kind: 1621, tags: [["a", coordinate]] });
  await addEventsToLocalCache([late]);
  expect(await localCacheRequest([{ kinds: [1, 1621] }])).toEqual([]);
  // Tells the two cases apart: the early note was stored before its mark and shows again at a
  // start without that mark, while the late issue doesn't show even then.
  expect(ids(await (await start()).localCacheRequest([{ kinds: [1, 1621] }]))).toEqual([early.id]);
});

test("a checked signature is remembered, for the very event that was checked", async () => {
  const { addEventsToLocalCache, localCacheRequest } = await start();
  const checked = ada.sign({ kind: 1 });
  // A copy made through JSON loses the symbol that says its signature was checked.
  const unchecked: NostrEvent = JSON.parse(JSON.stringify(ada.sign({ kind: 1, content: "b" })));
  // The spread copies that symbol along, although the content no longer fits the id and signature.
  // The mark alone is thus not enough for the cache to remember an event as checked.
  const altered = { ...ada.sign({ kind: 1, content: "c" }), content: "altered" };
  await addEventsToLocalCache([checked, unchecked, altered]);
  const verdicts = new Map(
    (await localCacheRequest([{ kinds: [1] }])).map((event) => [event.id, event[verifiedSymbol]]),
  );
  // An event that wasn't given back at all would also read as undefined here: what counts is that
  // neither comes back as checked.
  expect([checked, unchecked, altered].map(({ id }) => verdicts.get(id))).toEqual([
    true,
    undefined,
    undefined,
  ]);
  expect((await localCacheRequest([{ ids: [checked.id] }])).every(isFromCache)).toBe(true);
});

test("checked deletions are there at every later start, and need no second check", async () => {
  const deletions = Array.from({ length: 60 }, (_, i) =>
    ada.sign({ kind: 5, tags: [["e", `${i}`.padStart(64, "0")]], content: 'says "no", twice' }),
  );
  const unchecked: NostrEvent = JSON.parse(JSON.stringify(ada.sign({ kind: 5, content: "b" })));
  const { addEventsToLocalCache, saveDeletionTombstone } = await start();
  // All sixty are saved at the same time, and none may be lost to another's write.
  await Promise.all(deletions.map(saveDeletionTombstone));
  // Comes in by the ordinary way and unchecked, so it must not turn up among the stored deletions,
  // which all count as checked.
  await addEventsToLocalCache([unchecked]);
  // The second visit shows that reading the deletions at the first one neither used them up nor
  // changed them.
  for (let visit = 0; visit < 2; visit++) {
    const { loadStoredDeletions, localCacheRequest } = await start();
    // Two steps: the promise gives a function, and only calling that takes the stored deletions
    // apart.
    const stored = (await loadStoredDeletions())();
    expect(ids(stored).sort()).toEqual(ids(deletions).sort());
    expect(stored.every((event) => event[verifiedSymbol])).toBe(true);
    expect(await localCacheRequest([{ kinds: [5], "#e": ["7".padStart(64, "0")] }])).toHaveLength(1);
  }
});

test("making room spares deletions", async () => {
  const { addEventsToLocalCache, localCacheRequest, pruneLocalCache } = await start();
  const deletion = ada.sign({ kind: 5, tags: [["e", "f".repeat(64)]] });
  const notes = Array.from({ length: 5 }, (_, i) => ada.sign({ kind: 1, content: `${i}` }));
  // One after the other, with the deletion first, so that it is the entry written longest ago.
  for (const event of [deletion, ...notes]) await addEventsToLocalCache([event]);
  await pruneLocalCache(3);
  // Of six events three may stay. The deletion takes one of these places, which leaves two for
  // notes.
  expect(await localCacheRequest([{ kinds: [1] }])).toHaveLength(2);
  expect(ids(await localCacheRequest([{ kinds: [5] }]))).toEqual([deletion.id]);
});

test("without a database writes are forgotten and reads fail", async () => {
  vi.stubGlobal("indexedDB", {
    open: () => {
      throw new Error("no storage");
    },
  });
  // Started after the stub is in place, so that the module meets the broken database from its
  // first access.
  const { addEventsToLocalCache, localCacheRequest, saveDeletionTombstone } = await start();
  // Resolves although nothing could be stored: callers of an ordinary write needn't handle a
  // missing cache.
  await addEventsToLocalCache([ada.sign({ kind: 1 })]);
  // A read rejects instead of giving an empty list, so "nothing found" and "couldn't look" stay
  // distinct.
  await expect(localCacheRequest([{ kinds: [1] }])).rejects.toThrow("no storage");
  // Unlike an ordinary write, a deletion that can't be kept rejects, so that its caller can report
  // it.
  await expect(saveDeletionTombstone(ada.sign({ kind: 5 }))).rejects.toThrow("no storage");
  vi.unstubAllGlobals();
});
