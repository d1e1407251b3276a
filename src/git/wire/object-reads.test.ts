/*
 * Runs the readers against a real git repository that a local host serves over HTTP. `beforeAll`
 * builds the repository once for all tests, while `beforeEach` reaches it with an empty cache and
 * then empties the request log. The tests compare results with what git itself says, look into the
 * cache with `peek`, and count requests or bytes to see how an answer was got. Repository and host
 * are shared, so a test that changes a git setting or the host's conduct puts it back before it
 * ends.
 */
import { randomBytes } from "node:crypto";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { raceWithAbort } from "@/lib/abort-signals";
import { type Door, openDoor } from "../../../world/doors";
import { git } from "../../../world/git";
import { GitHost } from "../../../world/git-host";
import { answer } from "../../../world/host";
import { GitObjectCache, historyKey } from "../cache/object-cache";
import type { GitCommit } from "../objects/commit-objects";
import { writePackfile } from "../objects/packfile-writer";
import { findTreeEntryByPath } from "../objects/tree-objects";
import { readBlobs } from "./blob-reads";
import { readCommitHistory, readCommits, readPackableObjects } from "./commit-reads";
import { CorsProxyResolver } from "./cors-proxy";
import { encodePktLine } from "./pkt-lines";
import { type GitServer, ServerAccess } from "./server-access";
import { readTags } from "./tag-reads";
import { readFullTrees, readTree } from "./tree-reads";

let folder: string;
let host: GitHost;
let repository: string;
let door: Door;
let url: string;
let tip: string;
/**
 * Numbers the caches, so that no two calls of `reach` share a name and find each other's objects.
 */
let scopes = 0;
let server: GitServer;
const { signal } = new AbortController();

/**
 * Decoding undefined gives an empty string, so a blob that the cache lacks reads as "" in the
 * expectations.
 */
const text = (data: Uint8Array | undefined) => new TextDecoder().decode(data);
const id = (name: string) => git(repository, ["rev-parse", name]);
/** The server for somebody whose caches are empty. */
function reach(address = url): Promise<GitServer> {
  const cache = new GitObjectCache(`test${scopes++}`);
  return new ServerAccess(cache, new CorsProxyResolver(null)).reach(address);
}

/** The server answers something else than what it was asked. */
function changeRequests(change: (body: string) => string): void {
  // The fetch in place is kept before it is replaced: a stub that called the global one would call
  // itself without end.
  const send = fetch;
  vi.stubGlobal("fetch", (address: string, init?: RequestInit) =>
    send(address, { ...init, body: typeof init?.body === "string" ? change(init.body) : undefined }),
  );
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "reads-"));
  host = new GitHost(folder);
  door = await openDoor("plain", () => host);
  url = `http://localhost:${door.port}/garden.git`;
  // Commit 0 brings the three fixed files, commit 50 the README.md, and each of the 60 rewrites
  // the rose. The tip is commit 59, so it holds "rose 59". Times lie a second apart, which leaves
  // no doubt about the order of the history.
  const commits = Array.from({ length: 60 }, (_, i) => {
    const person = `Ada <ada@example.org> ${1_700_000_000 + i} +0000`;
    const files: Record<string, string> = { "beds/east/rose.txt": `rose ${i}` };
    if (i === 0) Object.assign(files, { "readme.txt": "Old\n", "src/README.md": "Inner\n", "a.bin": "1" });
    if (i === 50) files["README.md"] = "# Garden\n";
    const changes = Object.entries(files).map(
      ([path, data]) => `M 100644 inline ${path}\ndata ${data.length}\n${data}\n`,
    );
    // The message is the last digit of the commit's number, so "data 1" is its right length and
    // the tip says "9". Without a `from` line, fast-import puts each commit on top of the one
    // before it in the same stream.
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
beforeEach(async () => {
  server = await reach();
  // Emptied after `reach`, so that whatever it asked the host doesn't count as a request of the
  // test.
  host.requests.length = 0;
});
afterEach(() => {
  server.access.dispose();
  vi.unstubAllGlobals();
});

test.each([
  { can: "what lies deeper, and files", setting: "uploadpackfilter.allow=true", sendsFiles: false },
  { can: "files alone", setting: "uploadpackfilter.tree.maxDepth=0", sendsFiles: false },
  { can: "nothing, against its word", setting: "uploadpackfilter.allow=false", sendsFiles: true },
  { can: "nothing", setting: "", sendsFiles: true },
])("reads trees with few requests from a server that can leave out $can", async ({ setting, sendsFiles }) => {
  // The row without a setting splits into one empty string, so `name` is empty and git's
  // configuration stays as it is.
  const [name = "", value = ""] = setting.split("=");
  if (name) await git(repository, ["config", name, value]);
  // `server` was reached before the setting changed, so the other rows keep "filter" in the list
  // even where git now refuses it. The row without a setting loses it here and must be read
  // without filters from the start.
  const capabilities = server.capabilities.filter((one) => name || one !== "filter");
  const asked = { ...server, capabilities };
  const tree = await readTree(asked, tip, 1);
  const names = [...tree.directories, ...tree.files].map((entry) => entry.name);
  // Folders come before files, and within each the order is by bytes: the capital R of README.md
  // sorts before the small a of a.bin.
  expect(names).toEqual(["beds", "src", "README.md", "a.bin", "readme.txt"]);
  expect(findTreeEntryByPath(tree, ["beds", "east"])).toMatchObject({ isDir: true });
  const full = (await readFullTrees(asked, [tip], undefined, 2)).get(tip);
  const rose = await id("main:beds/east/rose.txt");
  expect(full && findTreeEntryByPath(full, ["beds", "east", "rose.txt"])).toMatchObject({ hash: rose });
  const { cache } = server.access;
  // Only the tip was asked for, yet the full tree of its parent must be in the cache as well.
  expect(cache.fullTrees.peek(await id("main~1"))).toBeDefined();
  expect(cache.commits.peek(tip)).toMatchObject({ message: "9" });
  expect(host.requests.length).toBeLessThan(6);
  // The file's content may be in the cache only where the server couldn't leave it out; elsewhere
  // the empty string says that it never came.
  expect(text(cache.blobs.peek(rose))).toBe(sendsFiles ? "rose 59" : "");
  // The next rows and tests use the same repository and would otherwise run with this setting.
  if (name) await git(repository, ["config", "--unset", name]);
});

test("reads a repository that has moved where its old address leads", async () => {
  const oldDoor = await openDoor("plain", () => ({
    request: ({ url: path = "" }, response) =>
      answer(response, 301, "", { location: path.replace("/old.git", url) }),
  }));
  const moved = await reach(`http://localhost:${oldDoor.port}/old.git`);
  // On a 301, fetch repeats a POST as a GET without its body, so reading a tree needs the address
  // that the redirect led to.
  expect((await readTree(moved, tip, 0)).files.map(({ name }) => name)).toContain("README.md");
  moved.access.dispose();
  await oldDoor.close();
});

test("reads the files that the server has, and nothing else as a file", async () => {
  const [rose = "", inner = ""] = await Promise.all(
    ["main:beds/east/rose.txt", "main:src/README.md"].map(id),
  );
  // The tip is a commit that the server does have. It must be missing from the result because of
  // its type.
  const blobs = await readBlobs(server, [rose, inner, tip], signal);
  expect([...blobs].map(([hash, data]) => [hash, text(data)])).toEqual([
    [rose, "rose 59"],
    [inner, "Inner\n"],
  ]);
  expect(host.requests).toHaveLength(1);
  expect(server.access.cache.blobs.peek(tip)).toBeUndefined();
  // No object has the id made of ones. It is left out of the map and doesn't spoil the file asked
  // for beside it.
  expect([...(await readBlobs(server, ["1".repeat(40), rose], signal)).keys()]).toEqual([rose]);
});

test("a root comes with its small files, unless these are a flood", async () => {
  const requests = () => host.requests.filter(({ method }) => method === "POST").length;
  const before = requests();
  const tree = await readTree(server, tip, 0, signal);
  const readme = tree.files.find(({ name }) => name === "README.md")?.hash ?? "";
  expect(text(server.access.cache.blobs.peek(readme))).toBe("# Garden\n");
  // One POST brought both the tree and the content of README.md.
  expect(requests()).toBe(before + 1);

  // Fifty files of 30,000 bytes make 1.5 MB. Each begins with its own number, since equal contents
  // would be one object to git and no flood at all.
  const flood = Array.from(
    { length: 50 },
    (_, i) => `M 100644 inline ${i}.bin\ndata 30000\n${`${i}`.padEnd(30_000)}\n`,
  );
  const commit = `commit refs/heads/flood\ncommitter Ada <ada@example.org> 1700000000 +0000\ndata 0\n${flood.join("")}\n`;
  await git(repository, ["fast-import", "--quiet"], { input: commit });
  const flooded = await readTree(server, await id("flood"), 0, signal);
  expect(flooded.files).toHaveLength(50);
  // The listing is whole, but the first file's content was not taken along.
  expect(server.access.cache.blobs.peek(flooded.files[0]?.hash ?? "")).toBeUndefined();
});

test.each([
  { depth: 0, path: "README.md" },
  { depth: 2, path: "beds/east/rose.txt" },
])("finds $path although the server is lost in folders that hold each other", async ({ depth, path }) => {
  const send = fetch;
  const lost: AbortSignal[] = [];
  // A request with a combined filter gets no answer and ends only with its signal, as if the
  // server were still searching. All others reach the real host.
  vi.stubGlobal("fetch", (address: string, init: RequestInit & { signal: AbortSignal }) => {
    if (!String(init.body).includes("filter combine:")) return send(address, init);
    lost.push(init.signal);
    return raceWithAbort(new Promise(() => {}), init.signal);
  });
  const tree = await readTree(server, tip, depth, signal);
  expect(findTreeEntryByPath(tree, path.split("/"))).toMatchObject({ isDir: false });
  // Exactly one such request was made, and it was given up rather than left open once the path was
  // found another way.
  expect(lost.map(({ aborted }) => aborted)).toEqual([true]);
});

test("reads annotated tags, and tells them from commits", async () => {
  const v1 = await id("v1");
  const tags = await readTags(server, [v1, tip, "1".repeat(40)], signal);
  expect(tags.get(v1)).toMatchObject({ targetId: tip, message: "First\n\nWith roses\n" });
  // The id that no object has gets no entry, while the commit gets one that tells its type. Both
  // sides are sorted, as the order of the entries doesn't matter.
  expect([...tags.keys()].sort()).toEqual([v1, tip].sort());
  expect(tags.get(tip)).toBe("commit");
});

test("reads a history as git lists it, and keeps it only when it is whole", async () => {
  const { cache } = server.access;
  const list = (await git(repository, ["rev-list", "main"])).split("\n");
  const hashes = async (maximum: number, stop?: string) =>
    (await readCommitHistory(server, tip, maximum, signal, stop))?.map(({ hash }) => hash);
  // The stop commit itself is included: `list[20]` is the 21st commit, so 21 hashes are expected.
  expect(await hashes(100, list[20])).toEqual(list.slice(0, 21));
  // Cut off at the stop commit, the list must not be stored under the key for 100, or a later call
  // without a stop would get 21 commits instead of 60.
  expect(cache.histories.peek(historyKey(tip, 100))).toBeUndefined();
  expect(await hashes(100)).toEqual(list);
  expect(cache.histories.peek(historyKey(tip, 100))).toHaveLength(60);
  expect(await hashes(30)).toEqual(list.slice(0, 30));

  // A commit that is not there yet may be pushed.
  const late = list[7] ?? "";
  host.conduct.missingObjects.add(late);
  // A new cache is needed, since the one used so far already holds this commit.
  const fresh = await reach();
  expect(await readCommitHistory(fresh, late, 10, signal)).toBeUndefined();
  host.conduct.missingObjects.clear();
  // The same `fresh` now finds the commit, so its absence was not remembered.
  expect(await readCommitHistory(fresh, late, 10, signal)).toHaveLength(10);
});

test("reads history and tags without the files of a server that can't leave them out", async () => {
  const large = await host.repository("large.git");
  // Two million random bytes give four million hex digits. They carry four bits each, so
  // compression can't bring the file much below two million bytes.
  const noise = randomBytes(2_000_000).toString("hex");
  const commits = Array.from(
    { length: 150 },
    (_, i) => `commit refs/heads/main\ncommitter Ada <a@b> ${1_700_000_000 + i} +0000\ndata 1\n${i % 10}\n`,
  );
  const file = `M 100644 inline noise.txt\ndata ${noise.length}\n${noise}\n`;
  // The file goes right behind the first commit and so belongs to it. The later commits inherit
  // it, which puts it into the tree of every commit.
  await git(large, ["fast-import", "--quiet"], { input: [commits[0], file, ...commits.slice(1)].join("") });
  await git(large, ["tag", "-a", "v1", "-m", "First", "main"]);
  const [main = "", v1 = ""] = (await git(large, ["rev-parse", "main", "v1"])).split("\n");

  let received = 0;
  const send = fetch;
  vi.stubGlobal("fetch", async (address: string, init?: RequestInit) => {
    const response = await send(address, init);
    // Bytes are counted as they pass to the reader, so a body that is given up early adds little
    // more than what was read of it.
    const counted = new TransformStream<Uint8Array, Uint8Array>({
      transform: (piece, controller) => {
        received += piece.length;
        controller.enqueue(piece);
      },
    });
    return new Response(response.body?.pipeThrough(counted), response);
  });
  // Set before `reach`, because the capabilities are learned there.
  host.conduct.hasDefaultSettings = true;
  try {
    const plain = await server.access.reach(url.replace("garden", "large"));
    expect(plain.capabilities).not.toContain("filter");
    const history = await readCommitHistory(plain, main, 1_000, signal);
    expect(history?.map(({ hash }) => hash)).toEqual((await git(large, ["rev-list", "main"])).split("\n"));
    expect((await readTags(plain, [v1], signal)).get(v1)).toMatchObject({ targetId: main });
    // The limit is one million bytes, about half of what the packed file alone would take.
    expect(received).toBeLessThan(noise.length / 4);
  } finally {
    host.conduct.hasDefaultSettings = false;
  }
});

test("keeps no history that lacks what lies behind its stop commit, though it is as long as asked", async () => {
  const { cache } = server.access;
  const who = { name: "Ada", email: "", timezone: "+0000" };
  const commit = (hash: string, time: number, ...parents: string[]): GitCommit => {
    const author = { ...who, timestamp: time };
    return { hash, tree: "", parents, author, committer: author, message: "" };
  };
  // Four commits in a row, each the parent of the next. With "new" and 50 they are new1 to new4 at
  // the times 51 to 54, and new1 has no parent.
  const line = (name: string, start: number) =>
    [1, 2, 3, 4].map((i) => commit(`${name}${i}`, start + i, ...(i > 1 ? [`${name}${i - 1}`] : [])));
  // Everything needed is in the cache already, under names that no server would know.
  cache.putCommits([commit("merge", 99, "new4", "old4"), ...line("new", 50), ...line("old", 10)]);
  const read = async (stop?: string) =>
    (await readCommitHistory(server, "merge", 5, signal, stop))?.map(({ hash }) => hash).join(" ");
  // Nothing behind new4 is followed, so the older branch fills the five places. The length alone
  // would look like a complete answer, though new3 to new1 are missing.
  expect(await read("new4")).toBe("merge new4 old4 old3 old2");
  expect(cache.histories.peek(historyKey("merge", 5))).toBeUndefined();
  expect(await read()).toBe("merge new4 new3 new2 new1");
  expect(cache.histories.peek(historyKey("merge", 5))).toHaveLength(5);
});

test("reads everything that somebody with an older commit lacks, and passes nothing else on", async () => {
  const old = await id("main~2");
  const unasked = await git(repository, ["hash-object", "-w", "--stdin"], { input: "Spam" });
  // Slips one more want in before the first flush, so that the server also sends a blob that the
  // reader never asked for.
  changeRequests((body) => body.replace("\n0000", `\n${encodePktLine(`want ${unasked}\n`)}0000`));
  const objects = await readPackableObjects(server, tip, [old], signal);
  const target = join(folder, "behind");
  await git(folder, ["init", "-q", "--bare", target]);
  // The target gets just the older commit and what it leads to, as somebody would have who is two
  // commits behind.
  await git(target, ["fetch", "-q", repository, `${old}:refs/heads/main`]);
  expect(objects.map(({ hash }) => hash)).not.toContain(unasked);
  await git(target, ["unpack-objects", "-q"], { input: Buffer.from(await writePackfile(objects)) });
  // The objects must be unpacked first, as git refuses to point a ref at one that it doesn't have.
  // From this ref fsck then follows every link and fails if anything is lacking.
  await git(target, ["update-ref", "refs/heads/main", tip]);
  await git(target, ["fsck", "--strict", "--full", "--connectivity-only"]);
});

test("takes no other commit than the one it asked for", async () => {
  const other = await id("main~1");
  // The server answers properly, but with the parent of the commit that was asked for.
  changeRequests((body) => body.replace(tip, other));
  expect(await readCommits(server, [tip], signal)).not.toContain(tip);
  expect(await readCommitHistory(server, tip, 5, signal)).toBeUndefined();
  expect((await readBlobs(server, [tip], signal)).size).toBe(0);
  // The error names the commit that was asked for, not the one that came.
  await expect(readTree(server, tip, 0)).rejects.toThrow(`commit object not found: ${tip}`);
});

test("a connection cut within the pack gives nothing, then everything once it holds", async () => {
  host.conduct.cutPackAfter = 300;
  await expect(readTree(server, tip, 0)).rejects.toThrow();
  host.conduct.cutPackAfter = undefined;
  // Same server object and same cache as in the failed read, so nothing half read may have stayed
  // behind in it.
  expect(await readTree(server, tip, 0)).toBeDefined();
});
