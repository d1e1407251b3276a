/*
 * Exercises the cache against an in-memory IndexedDB that outlives the tests' simulated reloads. A
 * reload imports the cache module afresh, which empties its memory and leaves the database, so a
 * value found afterwards must have been stored. The tests share that database and run in order:
 * the first one creates it in an older form, and the last one closes it and makes opening fail.
 */
import "fake-indexeddb/auto";
import { openDB } from "idb";
import { afterEach, expect, test, vi } from "vitest";
import { forgetPrivateMemory } from "@/device/private-memory";
import { holdPlace, pageDrawn } from "@/lib/page-drawn";
import type { GitCommit } from "../objects/commit-objects";
import type { FullTree } from "../objects/tree-objects";
import { sampleInfoRefs } from "../wire/sample-info-refs";
import { GitObjectCache } from "./object-cache";
import { getGitCacheDatabase } from "./shelves";

const privateScope = "private:ada:1:https://git.example/a.git";
const url = "https://git.example/a.git";
const info = sampleInfoRefs({ HEAD: "1" });
const person = { name: "Ada", email: "", timestamp: 1, timezone: "" };
const commit: GitCommit = {
  hash: "c1",
  tree: "t",
  parents: [],
  author: person,
  committer: person,
  message: "",
};
const tree = (name: string): FullTree => ({
  directories: [],
  files: [{ name, hash: "", mode: "" }],
});

/** The database stays, memory doesn't. */
async function reload(scope?: string): Promise<GitObjectCache> {
  // Without this the import would return the module already loaded, with its memory intact.
  vi.resetModules();
  const { GitObjectCache } = await import("./object-cache");
  return new GitObjectCache(scope);
}
afterEach(() => vi.useRealTimers());
/**
 * Putting returns no promise to wait for, so the tests give the database 50 real milliseconds.
 */
const written = () => new Promise((resolve) => setTimeout(resolve, 50));

// Comes first: later tests find the database as this one leaves it.
test("what an earlier version has stored in another form is not taken for what it is now", async () => {
  const before = await openDB("brambleport-git-cache", 5, {
    upgrade: (database) => void database.createObjectStore("infoRefs", { keyPath: "url" }),
  });
  const refs = new Map([["HEAD", "1"]]);
  await before.put("infoRefs", { url, info: { ...info, refs }, fetchedAt: Date.now() });
  // A connection left open at the older version would hold up the upgrade.
  before.close();
  const cache = new GitObjectCache();
  expect(await cache.getInfoRefs(url)).toBeUndefined();
  cache.putInfoRefs(url, info);
  await written();
  expect(await (await reload()).getInfoRefs(url)).toEqual(info);
});

test("public objects survive a reload, private ones are seen by their account alone", async () => {
  const cache = new GitObjectCache();
  const secret = new GitObjectCache(privateScope);
  cache.putCommits([commit]);
  cache.blobs.put([["b1", new Uint8Array([1])]]);
  cache.histories.put([["c1:500", [commit]]]);
  secret.putCommits([{ ...commit, hash: "s1" }]);
  secret.putTree("s1", 1, tree("secret"));
  // Another cache of the same scope sees the commit at once, as memory belongs to the module and
  // not to the instance.
  expect(new GitObjectCache().commits.peek("c1")).toEqual(commit);
  expect(secret.commits.peek("c1")).toBeUndefined();
  expect(await cache.commits.get("s1")).toBeUndefined();
  await written();
  const later = await reload();
  // A peek looks in memory alone, which the reload has emptied; the get on the next line goes on
  // to the database.
  expect(later.commits.peek("c1")).toBeUndefined();
  expect(await later.commits.get("c1")).toEqual(commit);
  expect(await later.blobs.get("b1")).toEqual(new Uint8Array([1]));
  expect(await later.histories.get("c1:500")).toEqual([commit]);
  // Even the private scope itself finds nothing after a reload, so what it read was never stored.
  for (const scope of [undefined, privateScope]) {
    const other = await reload(scope);
    expect([await other.commits.get("s1"), await other.getTree("s1", 1)]).toEqual([undefined, undefined]);
  }
});

test("when an account's access ends, only what it read goes", () => {
  // The same commit and tree go in under three scopes. Ending Ada's access must empty the first
  // and leave Ben's and the public one as they were.
  const caches = [privateScope, "private:ben:1:x", "public"].map((scope) => new GitObjectCache(scope));
  for (const cache of caches) {
    cache.putCommits([commit]);
    cache.putTree("c1", 1, tree("a"));
  }
  forgetPrivateMemory("ada");
  const known = caches.map((cache) => [cache.commits.peek("c1"), cache.peekTree("c1", 1)]);
  expect(known).toEqual([[undefined, undefined], ...Array(2).fill([commit, tree("a")])]);
});

test("a list of refs is served for a minute, reloads included, and never after it was thrown away", async () => {
  // Only the date is faked and stands still between the steps, while the timer in `written` keeps
  // running.
  vi.useFakeTimers({ toFake: ["Date"] });
  new GitObjectCache().putInfoRefs(url, info);
  await written();
  const cache = await reload();
  // At 59,000 ms the refs are still fresh. One second more makes 60,000, which is no longer below
  // the limit, so the same entry misses.
  vi.setSystemTime(Date.now() + 59_000);
  expect(await cache.getInfoRefs(url)).toEqual(info);
  vi.setSystemTime(Date.now() + 1_000);
  expect(await cache.getInfoRefs(url)).toBeUndefined();

  cache.putInfoRefs(url, info);
  await written();
  cache.invalidateInfoRefs(url);
  expect(await cache.getInfoRefs(url)).toBeUndefined();
  // Throwing away applies to the old entry only; refs fetched afterwards are served again.
  cache.putInfoRefs(url, info);
  expect(await cache.getInfoRefs(url)).toEqual(info);
});

test("refs thrown away while the page is being drawn are gone after a reload", async () => {
  const cache = new GitObjectCache();
  cache.putInfoRefs(url, info);
  await written();
  // The first put is in the database by now. The second put and the removal come while the place
  // is held, so both a stored entry and a possibly delayed write have to be dealt with.
  const leavePlace = holdPlace();
  cache.putInfoRefs(url, info);
  cache.invalidateInfoRefs(url);
  await written();
  expect(await (await reload()).getInfoRefs(url)).toBeUndefined();
  leavePlace();
  // A write that had waited for the drawing would land after this point and bring the refs back.
  await pageDrawn();
  await written();
  expect(await (await reload()).getInfoRefs(url)).toBeUndefined();
});

test("a deeper tree answers for a shallower one, after a reload as well", async () => {
  const cache = new GitObjectCache();
  const names = () => [0, 1, 2].map((depth) => cache.peekTree("c2", depth)?.files[0]?.name);
  cache.putTree("c2", 1, tree("shallow"));
  // The stored depth is 1, which covers depths 0 and 1 but not 2.
  expect(names()).toEqual(["shallow", "shallow", undefined]);
  cache.fullTrees.put([["c2", tree("full")]]);
  // The full tree steps in only where the stored one is too shallow, so the first two answers
  // stay.
  expect(names()).toEqual(["shallow", "shallow", "full"]);
  await written();
  // Depth 3 exceeds the stored depth of 1, so the answer has to come from the full tree in the
  // database.
  expect((await (await reload()).getTree("c2", 3))?.files[0]?.name).toBe("full");
});

test("a database that fails is a cache that misses", async () => {
  const { indexedDB } = globalThis;
  const database = await getGitCacheDatabase();
  database.close();
  // The reloaded module has no connection yet and must open one, which now throws. Reads should
  // miss instead of rejecting, and a put should still reach memory.
  vi.spyOn(indexedDB, "open").mockImplementation(() => {
    throw new DOMException("storage is blocked", "SecurityError");
  });
  const cache = await reload();
  expect(await cache.commits.get("c1")).toBeUndefined();
  cache.putCommits([commit]);
  expect(await cache.commits.get("c1")).toEqual(commit);
  // Here the platform has no object database at all, a different case from one that refuses to
  // open.
  vi.stubGlobal("indexedDB", undefined);
  expect(await (await reload()).blobs.get("b1")).toBeUndefined();
  vi.unstubAllGlobals();
});
