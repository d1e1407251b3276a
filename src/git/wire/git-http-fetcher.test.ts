/*
 * Runs the fetcher against a real repository behind a local HTTP door, and against a stubbed
 * global fetch where a server has to misbehave. The host, the door and the repository are made
 * once and shared, while the request log is emptied and a new fetcher made before each test. Many
 * tests count requests: the count shows whether an answer came from memory or from the server.
 * Conduct set on the host outlives a test, so a test that changes it has to put it back.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { type Door, openDoor } from "../../../world/doors";
import { git } from "../../../world/git";
import { GitHost } from "../../../world/git-host";
import type { GitAuthorizationProvider } from "../access/git-authorization";
import { GitObjectCache } from "../cache/object-cache";
import { writePackfile } from "../objects/packfile-writer";
import { CorsProxyResolver } from "./cors-proxy";
import { GitHttpFetcher } from "./git-http-fetcher";
import { encodePktLine, FLUSH } from "./pkt-lines";

let folder: string;
let host: GitHost;
let repository: string;
let door: Door;
let url: string;
let tip: string;
/**
 * Goes up for the whole run and is not reset between tests, so no two caches from makeFetcher get
 * the same scope name.
 */
let scopes = 0;
let fetcher: GitHttpFetcher;

const text = (data: Uint8Array | undefined) => new TextDecoder().decode(data);
const id = (name: string) => git(repository, ["rev-parse", name]);
/** A fetcher with a cache of its own. */
function makeFetcher({ proxy = null as string | null, expectsProvisioning = false } = {}) {
  const cache = new GitObjectCache(undefined, `test${scopes++}`);
  return new GitHttpFetcher(cache, new CorsProxyResolver(proxy), expectsProvisioning);
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "fetcher-"));
  host = new GitHost(folder);
  door = await openDoor("plain", () => host);
  url = `http://localhost:${door.port}/garden.git`;
  // A straight line of 60 commits, one second apart, so that order by time and order by parents
  // agree. Without a "from" line, fast-import takes the branch's current commit as the parent and
  // keeps its files. The tip therefore holds what commits 0 and 50 added, and "rose 59".
  const commits = Array.from({ length: 60 }, (_, i) => {
    const person = `Ada <ada@example.org> ${1_700_000_000 + i} +0000`;
    const files: Record<string, string> = { "beds/east/rose.txt": `rose ${i}` };
    if (i === 0) Object.assign(files, { "readme.txt": "Old\n", "src/README.md": "Inner\n", "a.bin": "1" });
    if (i === 50) files["README.md"] = "# Garden\n";
    // The length given to fast-import is in bytes; data.length fits because the contents are plain
    // ASCII. For the same reason the message is a single digit, i % 10, under "data 1".
    const changes = Object.entries(files).map(
      ([path, data]) => `M 100644 inline ${path}\ndata ${data.length}\n${data}\n`,
    );
    return `commit refs/heads/main\nauthor ${person}\ncommitter ${person}\ndata 1\n${i % 10}\n${changes.join("")}\n`;
  });
  repository = await host.repository("garden.git");
  await git(repository, ["fast-import", "--quiet"], { input: commits.join("") });
  await git(repository, ["tag", "-a", "v1", "-m", "First\n\nWith roses", "main"]);
  tip = await id("main");
});
afterAll(async () => {
  await door.close();
  await rm(folder, { recursive: true });
});
beforeEach(() => {
  // Emptied in place, since the host goes on writing to the same array.
  host.requests.length = 0;
  fetcher = makeFetcher();
});
afterEach(() => {
  fetcher.dispose();
  // Without this a stubbed fetch would answer the tests that follow.
  vi.unstubAllGlobals();
});

describe("from a git server", () => {
  test("reads a commit, its README, its tree and files with one request for all trees", async () => {
    // The tip is commit 59, so its message is 59 % 10. Its root holds both readme.txt and
    // README.md, and the latter is expected to be chosen.
    expect(await fetcher.fetchCommit(url, tip)).toMatchObject({
      commit: { hash: tip, message: "9" },
      readmeFilename: "README.md",
      readmeContent: "# Garden\n",
    });
    const tree = await fetcher.fetchTree(url, tip, 1);
    expect(tree.files.map(({ name }) => name)).toEqual(["README.md", "a.bin", "readme.txt"]);
    expect(tree.directories.map(({ name }) => name)).toEqual(["beds", "src"]);
    const soFar = host.requests.length;
    expect(soFar).toBe(3); // refs, trees, README
    await new Promise((resolve) => setTimeout(resolve, 5)); // the rest of the tree is built while idle
    // Goes down through beds and east to the one file there, rose.txt. Peeking sends nothing, so
    // the nested levels must have come with the earlier answer.
    expect(
      fetcher.cache.peekTree(tip, 3)?.directories[0]?.content?.directories[0]?.content?.files,
    ).toHaveLength(1);
    expect(await fetcher.fetchFullTree(url, tip)).toMatchObject({ commit: { hash: tip } });
    // A path that leads nowhere gives undefined instead of an error, and slashes around a path are
    // ignored.
    expect(await fetcher.fetchObjectByPath(url, tip, "beds/none")).toBeUndefined();
    expect((await fetcher.fetchObjectByPath(url, tip, "/beds/"))?.entry.isDir).toBe(true);
    expect(host.requests.length).toBe(soFar);
    // Stands after the count, so this read is free to send a request. The backslash separates
    // folders just as the slash does.
    expect(text((await fetcher.fetchObjectByPath(url, tip, "beds\\east/rose.txt"))?.data)).toBe("rose 59");
  });

  test("reads many files in one request, and none that it has", async () => {
    const [rose = "", inner = ""] = await Promise.all(
      ["main:beds/east/rose.txt", "main:src/README.md"].map(id),
    );
    // The repeated id yields one entry, and the tip, being a commit and no file, is left out
    // without spoiling the rest.
    const blobs = await fetcher.fetchBlobs(url, [rose, inner, rose, tip]);
    expect([...(blobs ?? [])].map(([hash, data]) => [hash, text(data)])).toEqual([
      [rose, "rose 59"],
      [inner, "Inner\n"],
    ]);
    // One request for the refs and one for both files. The reads below must leave the count at
    // two.
    expect(host.requests).toHaveLength(2);
    expect((await fetcher.fetchBlobs(url, [rose, inner]))?.size).toBe(2);
    expect(text(await fetcher.fetchBlob(url, inner))).toBe("Inner\n");
    expect(host.requests).toHaveLength(2);
  });

  test("reads the message of an annotated tag, and of nothing else", async () => {
    // For an annotated tag rev-parse gives the id of the tag object, not of the commit it points
    // to. An object of another type is an error, an unknown id just undefined.
    expect(await fetcher.fetchTagMessage(url, await id("v1"))).toBe("First\n\nWith roses\n");
    await expect(fetcher.fetchTagMessage(url, tip)).rejects.toThrow("not an annotated tag");
    expect(await fetcher.fetchTagMessage(url, "1".repeat(40))).toBeUndefined();
  });

  test("reads a history as git lists it, and keeps it only when it is whole", async () => {
    const list = (await git(repository, ["rev-list", "main"])).split("\n");
    const hashes = async (maximum: number, stop?: string) =>
      (await fetcher.fetchCommitHistory(url, tip, maximum, undefined, stop))?.map(({ hash }) => hash);
    // The stop commit itself belongs to the answer: list[0] to list[20] are 21 commits. The parent
    // of the last one is not listed, so the result is cut and must not be kept as the history.
    expect(await hashes(100, list[20])).toEqual(list.slice(0, 21));
    expect(fetcher.cache.peekCommitHistory(tip, 100)).toBeUndefined();
    expect(await hashes(100)).toEqual(list);
    // Sixty is fewer than the 100 asked for, yet whole: the first commit has no parents, so
    // nothing is missing.
    expect(fetcher.cache.peekCommitHistory(tip, 100)).toHaveLength(60);
    expect(await hashes(30)).toEqual(list.slice(0, 30));

    // A commit that is not there yet may be pushed.
    host.conduct.missingObjects.add(list[7] ?? "");
    // The other fetcher has this commit in its cache already and would not notice that the server
    // lacks it.
    const fresh = makeFetcher();
    expect(await fresh.fetchCommitHistory(url, list[7] ?? "", 10)).toBeUndefined();
    host.conduct.missingObjects.clear();
    // The same fetcher has to succeed now: walkCommitHistory asks again for a tip that was found
    // missing before.
    expect(await fresh.fetchCommitHistory(url, list[7] ?? "", 10)).toHaveLength(10);
  });

  test("reads everything that somebody with an older commit lacks", async () => {
    // The receiver has this commit, so the answer must bring the two commits after it with their
    // new trees and files.
    const old = await id("main~2");
    const objects = (await fetcher.fetchPackableObjects(url, tip, 1, undefined, [old])) ?? [];
    const target = join(folder, "behind");
    await git(folder, ["init", "-q", "--bare", target]);
    await git(target, ["fetch", "-q", repository, `${old}:refs/heads/main`]);
    await git(target, ["unpack-objects", "-q"], { input: Buffer.from(await writePackfile(objects)) });
    // The ref makes the new tip reachable, so that fsck follows it into the unpacked objects and
    // finds any that is missing.
    await git(target, ["update-ref", "refs/heads/main", tip]);
    await git(target, ["fsck", "--strict", "--full", "--connectivity-only"]);
  });

  test("takes no other commit than the one it asked for", async () => {
    const other = await id("main~1");
    // Taken before the stub is set, which would otherwise call itself.
    const send = fetch;
    // Swaps the wanted id on its way out, so the server sends a well-formed answer with the wrong
    // commit. The fetcher can notice this only by comparing ids.
    vi.stubGlobal("fetch", (address: string, init?: RequestInit) =>
      send(address, {
        ...init,
        body: typeof init?.body === "string" ? init.body.replace(tip, other) : undefined,
      }),
    );
    expect(await fetcher.fetchSingleCommit(url, tip)).toBeUndefined();
    expect(await fetcher.fetchCommit(url, tip)).toBeUndefined();
    expect(await fetcher.fetchCommitHistory(url, tip, 5)).toBeUndefined();
    expect(await fetcher.fetchBlob(url, tip)).toBeUndefined();
    // Unlike the reads above, a tree read reports the missing commit by rejecting.
    await expect(fetcher.fetchTree(url, tip, 0)).rejects.toThrow(`commit object not found: ${tip}`);
  });

  test("a connection cut within the pack gives nothing, then everything once it holds", async () => {
    host.conduct.cutPackAfter = 300;
    expect(await fetcher.fetchCommit(url, tip)).toBeUndefined();
    await expect(fetcher.fetchTree(url, tip, 0)).rejects.toThrow();
    host.conduct.cutPackAfter = undefined;
    // The same fetcher succeeds, so a cut answer is neither cached nor remembered as a lasting
    // failure.
    expect(await fetcher.fetchCommit(url, tip)).toBeDefined();
  });

  test("one who gives up does not take the answer from others", async () => {
    const impatient = new AbortController();
    // Both calls share one request, as the count below shows. The abort ends the wait of the first
    // caller but must leave the request running for the second.
    const first = fetcher.fetchInfoRefs(url, impatient.signal);
    const second = fetcher.fetchInfoRefs(url);
    impatient.abort();
    await expect(first).rejects.toMatchObject({ name: "AbortError" });
    expect((await second).refs.get("refs/heads/main")).toBe(tip);
    expect(host.requests).toHaveLength(1);
    // The catch tells a rejection from an answer: a blob read with an aborted signal resolves to
    // undefined.
    expect(await fetcher.fetchBlob(url, tip, AbortSignal.abort()).catch(() => "aborted")).toBeUndefined();
    // The hook after the test disposes this fetcher again, so dispose has to bear a second call.
    fetcher.dispose();
    await expect(fetcher.fetchInfoRefs(url)).rejects.toMatchObject({ name: "AbortError" });
  });
});

describe("when the list of refs can't be read", () => {
  // The smallest usable answer: one ref, a NUL byte, the capabilities, then the flush that ends
  // the list.
  const refs = encodePktLine(`${"a".repeat(40)} HEAD\0shallow\n`) + FLUSH;
  const remote = "https://git.example/a.git";
  const blocked = () => Promise.reject(new TypeError("Failed to fetch"));
  /** Answers by address; what is not listed is blocked. */
  function play(answers: Record<string, () => Promise<Response> | Response>) {
    const asked: string[] = [];
    vi.stubGlobal("fetch", async (address: string) => {
      // Cut down to the repository's address, so that answers are keyed by it and the log shows
      // whether the proxy was used.
      const base = address.replace("/info/refs?service=git-upload-pack", "");
      asked.push(base);
      return (answers[base] ?? blocked)();
    });
    return asked;
  }

  test("a server that refused for good is not asked again until somebody retries", async () => {
    const asked = play({ [remote]: () => new Response("", { status: 404, statusText: "Not Found" }) });
    const message = `Permanent HTTP error for ${remote}: HTTP 404 from Git info/refs: Not Found`;
    for (let i = 0; i < 2; i++) {
      await expect(fetcher.fetchInfoRefs(remote)).rejects.toMatchObject({ message, kind: "http-error" });
    }
    expect(asked).toHaveLength(1);
    // The refused address is dropped; the other has not failed for this fetcher.
    expect(fetcher.filterLiveUrls([remote, url])).toEqual([url]);
    fetcher.resetReadFailures();
    // A blob read needs the refs first and so meets the same refusal. The second entry in the log
    // shows that the reset let it ask again.
    await expect(fetcher.fetchBlob(remote, tip)).rejects.toThrow(message);
    expect(asked).toHaveLength(2);
  });

  test("a repository that was only just created may still appear", async () => {
    const asked = play({ [remote]: () => new Response("", { status: 404 }) });
    // The same 404 as above, but here it is not permanent, so the second round asks the server
    // once more.
    const hopeful = makeFetcher({ expectsProvisioning: true });
    for (let i = 0; i < 2; i++) {
      await expect(hopeful.fetchInfoRefs(remote)).rejects.toMatchObject({
        message: `Repository at ${remote} has not been provisioned yet`,
        isPermanent: false,
      });
    }
    expect(asked).toHaveLength(2);
  });

  test("a host that blocks web pages is read through the proxy from then on", async () => {
    const viaProxy = "https://proxy.example/git.example/a.git";
    const asked = play({ [viaProxy]: () => new Response(refs) });
    const proxied = makeFetcher({ proxy: "https://proxy.example" });
    expect((await proxied.fetchInfoRefs(remote)).capabilities).toEqual(["shallow"]);
    // Without this the second read would come from the cache and not show which way the fetcher
    // now goes.
    proxied.cache.invalidateInfoRefs(remote);
    await proxied.fetchInfoRefs(remote);
    // The direct way is tried once. The mark holds for the host, so another repository there
    // starts with the proxy.
    expect(asked).toEqual([remote, viaProxy, viaProxy]);
    expect(proxied.cors.originNeedsProxy("https://git.example/b.git")).toBe(true);
  });

  test.each([
    [
      "blocked both ways",
      {},
      "cors-blocked",
      `Both direct and proxy fetch failed for ${remote}: Failed to fetch`,
    ],
    [
      "a page",
      { [remote]: () => new Response("<html>") },
      "not-git",
      `No git data returned from ${remote} (server`,
    ],
    [
      "a page from the proxy",
      { "https://proxy.example/git.example/a.git": () => new Response("<html>") },
      "proxy-error",
      `No git data returned from ${remote} via proxy (server`,
    ],
    [
      "down",
      { [remote]: () => Promise.reject(new TypeError("net::ERR_CONNECTION_REFUSED")) },
      "network",
      `Permanent HTTP error for ${remote}: net::ERR_CONNECTION_REFUSED`,
    ],
  ])("%s is remembered", async (_, answers, kind, message) => {
    const asked = play(answers);
    const proxied = makeFetcher({ proxy: "https://proxy.example" });
    // Turns the rejection into a value, so that the very same error object can be expected from
    // the second read.
    const failure = await proxied.fetchInfoRefs(remote).catch((error) => error);
    expect(failure).toMatchObject({ kind, isPermanent: true });
    expect(failure.message).toContain(message);
    const soFar = asked.length;
    await expect(proxied.fetchInfoRefs(remote)).rejects.toBe(failure);
    expect(asked).toHaveLength(soFar);
  });

  // With no other way to try, "Failed to fetch" counts as transient and is not remembered, so both
  // rounds reach the server.
  test("without a proxy, a blocked read is worth another try", async () => {
    const asked = play({});
    for (let i = 0; i < 2; i++)
      await expect(fetcher.fetchInfoRefs(remote)).rejects.toThrow("Failed to fetch");
    expect(asked).toEqual([remote, remote]);
  });
});

test("a refused token is renewed once", async () => {
  let tokens = 0;
  const provider: GitAuthorizationProvider = {
    accessScope: "private:ada",
    canAuthorize: () => true,
    getAuthorization: async () => `token ${tokens}`,
    // Stands for a renewal: the next token asked for has a higher number.
    invalidateAuthorization: () => {
      tokens++;
    },
  };
  const cache = new GitObjectCache(undefined, provider.accessScope);
  const member = new GitHttpFetcher(cache, new CorsProxyResolver(null), false, provider);
  const send = fetch;
  const seen: (string | null)[] = [];
  vi.stubGlobal("fetch", (address: string, init?: RequestInit) => {
    const token = new Headers(init?.headers).get("Authorization");
    seen.push(token);
    return token === "token 1" ? send(address, init) : new Response("", { status: 401 });
  });
  expect((await member.fetchSingleCommit(url, tip))?.hash).toBe(tip);
  // The first request is refused with token 0 and repeated with token 1, which then serves the
  // following request too.
  expect(seen).toEqual(["token 0", "token 1", "token 1"]);
  tokens = 5;
  expect(await member.fetchBlob(url, await id("main:a.bin"))).toBeUndefined();
  // Token 5 is refused and so is its successor, token 6. The read then gives up with undefined
  // instead of renewing without end.
  expect(seen.slice(3)).toEqual(["token 5", "token 6"]);
});
