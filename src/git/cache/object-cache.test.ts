import "fake-indexeddb/auto";
import { openDB } from "idb";
import { afterEach, expect, test, vi } from "vitest";
import { holdPlace, pageDrawn } from "@/lib/page-drawn";
import type { GitCommit } from "../objects/commit-objects";
import type { FullTree } from "../objects/tree-objects";
import { sampleInfoRefs } from "../wire/sample-info-refs";
import { GitObjectCache } from "./object-cache";
import * as storage from "./object-cache-storage";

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

/** As after a reload: the database stays, memory doesn't. */
function forget(): void {
  for (const memo of [
    storage.commitMemo,
    storage.blobMemo,
    storage.treeMemo,
    storage.fullTreeMemo,
    storage.infoRefsMemo,
    storage.commitHistoryMemo,
  ]) {
    memo.clear();
  }
}
afterEach(() => vi.useRealTimers());
const written = () => new Promise((resolve) => setTimeout(resolve, 50));

// Comes first: later tests find the database as this one leaves it.
test("of what the version before has stored, only the contents of files are kept", async () => {
  const before = await openDB("brambleport-git-cache", 5, {
    upgrade(database) {
      database.createObjectStore("blobs", { keyPath: "hash" });
      database.createObjectStore("commits", { keyPath: "hash" });
      database.createObjectStore("infoRefs", { keyPath: "url" });
    },
  });
  await before.put("blobs", { hash: "kept", data: new Uint8Array([1]) });
  await before.put("commits", { hash: "old", commit: { ...commit, hash: "old" } });
  const refs = new Map([["HEAD", "1"]]);
  await before.put("infoRefs", { url, info: { ...info, refs }, fetchedAt: Date.now() });
  before.close();
  const cache = new GitObjectCache();
  expect(await cache.getInfoRefs(url)).toBeUndefined();
  expect(await cache.getCommit("old")).toBeUndefined();
  expect(await cache.getBlob("kept")).toHaveLength(1);
});

test("public objects survive a reload, private ones are seen by their account alone", async () => {
  const cache = new GitObjectCache();
  const secret = new GitObjectCache(undefined, privateScope);
  cache.putCommit(commit);
  cache.putBlob("b1", new Uint8Array([1]));
  cache.putCommitHistory("c1", 500, [commit]);
  secret.putCommit({ ...commit, hash: "s1" });
  secret.putInfoRefs(url, info);
  expect(new GitObjectCache().peekCommit("c1")).toEqual(commit);
  expect(secret.peekCommit("c1")).toBeUndefined();
  expect(await cache.getCommit("s1")).toBeUndefined();
  await written();
  forget();
  expect(cache.peekCommit("c1")).toBeUndefined();
  expect(await cache.getCommit("c1")).toEqual(commit);
  expect(await cache.getBlob("b1")).toEqual(new Uint8Array([1]));
  expect(await cache.getCommitHistory("c1", 500)).toEqual([commit]);
  expect(await secret.getCommit("s1")).toBeUndefined();
  expect(await storage.gitCacheGet("commits", "s1")).toBeUndefined();
  expect(await storage.gitCacheGet("infoRefs", url)).toBeUndefined();
});

test("at log-out only that account's data goes", () => {
  const caches = [privateScope, "private:ben:1:x", "public"].map(
    (scope) => new GitObjectCache(undefined, scope),
  );
  for (const cache of caches) {
    cache.putCommit(commit);
    cache.putTree("c1", 1, tree("a"));
  }
  storage.clearPrivateGitMemos("ada");
  const known = caches.map((cache) => [
    cache.peekCommit("c1") !== undefined,
    cache.peekTree("c1", 1) !== undefined,
  ]);
  expect(known).toEqual([false, true, true].map((isKept) => [isKept, isKept]));
});

test("a list of refs is served for a minute, reloads included, and never after it was thrown away", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  const cache = new GitObjectCache();
  cache.putInfoRefs(url, info);
  await written();
  forget();
  vi.setSystemTime(Date.now() + 59_000);
  expect(await cache.getInfoRefs(url)).toEqual(info);
  vi.setSystemTime(Date.now() + 1_000);
  expect(await cache.getInfoRefs(url)).toBeUndefined();

  cache.putInfoRefs(url, info);
  await written();
  cache.invalidateInfoRefs(url);
  expect(await cache.getInfoRefs(url)).toBeUndefined();
  cache.putInfoRefs(url, info);
  expect(await cache.getInfoRefs(url)).toEqual(info);
});

test("refs thrown away while the page is being drawn are gone after a reload", async () => {
  const cache = new GitObjectCache();
  const stored = () => storage.gitCacheGet("infoRefs", url);
  cache.putInfoRefs(url, info);
  await written();
  const leavePlace = holdPlace();
  cache.putInfoRefs(url, info);
  cache.invalidateInfoRefs(url);
  await written();
  expect(await stored()).toBeUndefined();
  leavePlace();
  await pageDrawn();
  await written();
  expect(await stored()).toBeUndefined();
});

test("a deeper tree answers for a shallower one, after a reload as well", async () => {
  const cache = new GitObjectCache();
  const names = () => [0, 1, 2].map((depth) => cache.peekTree("c2", depth)?.files[0]?.name);
  cache.putTree("c2", 1, tree("shallow"));
  expect(names()).toEqual(["shallow", "shallow", undefined]);
  cache.putFullTree("c2", tree("full"));
  expect(names()).toEqual(["shallow", "shallow", "full"]);
  await written();
  forget();
  expect((await cache.getTree("c2", 3))?.files[0]?.name).toBe("full");
});

test("a database that fails is a cache that misses", async () => {
  const { indexedDB } = globalThis;
  const database = await storage.getGitCacheDatabase();
  database.close();
  vi.spyOn(indexedDB, "open").mockImplementation(() => {
    throw new DOMException("storage is blocked", "SecurityError");
  });
  forget();
  const cache = new GitObjectCache();
  expect(await cache.getCommit("c1")).toBeUndefined();
  cache.putCommit(commit);
  expect(await cache.getCommit("c1")).toEqual(commit);
  vi.stubGlobal("indexedDB", undefined);
  expect(await cache.getBlob("b1")).toBeUndefined();
  vi.unstubAllGlobals();
});
