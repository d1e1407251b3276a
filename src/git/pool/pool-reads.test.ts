import "fake-indexeddb/auto";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { type Door, openDoor } from "../../../world/doors";
import { git } from "../../../world/git";
import { GitHost } from "../../../world/git-host";
import { findTreeEntryByPath } from "../objects/tree-objects";
import { encodePktLine } from "../wire/pkt-lines";
import { GitServerPool } from "./git-server-pool";

let folder: string;
const doors: Door[] = [];
let tip: string;
let first: string;
let second: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "reads-"));
  const repository = await new GitHost(folder).repository("a.git");
  // fast-import wants the length in bytes, which `path.length` gives for these ASCII names:
  // README.md becomes "data 9" and holds its own path as content.
  const files = ["README.md", "src/main.c", "src/deep/er.c"].map(
    (path) => `M 100644 inline ${path}\ndata ${path.length}\n${path}\n`,
  );
  await git(repository, ["fast-import", "--quiet"], {
    input: `commit refs/heads/main\ncommitter Ada <a@b> 1700000000 +0000\ndata 1\nx\n${files.join("")}`,
  });
  tip = await git(repository, ["rev-parse", "main"]);
  for (let i = 0; i < 2; i++) doors.push(await openDoor("plain", () => new GitHost(folder)));
  [first = "", second = ""] = doors.map(({ port }) => `http://localhost:${port}/a.git`);
});
afterAll(async () => {
  // The servers read from the folder, so they are closed before it is removed.
  for (const door of doors) await door.close();
  await rm(folder, { recursive: true });
});
afterEach(() => vi.unstubAllGlobals());

test("reading doesn't wait for a server's list of refs", async () => {
  // Kept from before the stub, which would otherwise call itself.
  const send = fetch;
  // The list of refs never arrives, so a read that waited for it would run into the test's
  // timeout.
  vi.stubGlobal("fetch", (url: string, init?: RequestInit) =>
    url.includes("/info/refs") ? new Promise(() => {}) : send(url, init),
  );
  const pool = new GitServerPool({ cloneUrls: [first] });
  expect(await pool.getSingleCommit(tip)).toMatchObject({ message: "x" });
  pool.dispose();
});

test("tells which servers have a commit or an annotated tag now, though the device keeps it", async () => {
  const host = new GitHost(folder);
  await git(folder, ["clone", "-q", "--bare", "a.git", "tagged.git"]);
  const tagged = await host.repository("tagged.git");
  // The tag is made only in the clone: tagged.git has both the tag and the commit, a.git just the
  // commit.
  await git(tagged, ["-c", "user.name=Ada", "-c", "user.email=a@b", "tag", "-a", "-m", "First", "v1", tip]);
  const tag = await git(tagged, ["rev-parse", "v1"]);
  const foundAt = async (cloneUrl: string) => {
    const pool = new GitServerPool({ cloneUrls: [cloneUrl] });
    const found = await pool.probeOnNetwork([tag, tip]);
    pool.dispose();
    return [...found.keys()].sort();
  };
  // This order matters: the pool has met the tag at tagged.git before a.git is asked, and an
  // answer from the device would wrongly list it for a.git too.
  expect(await foundAt(first.replace("a.git", "tagged.git"))).toEqual([tag, tip].sort());
  expect(await foundAt(first)).toEqual([tip]);

  const isNowhere = async (id: string, ...cloneUrls: string[]) => {
    const pool = new GitServerPool({ cloneUrls });
    const answer = await pool.isNowhere(id, new AbortController().signal);
    pool.dispose();
    return answer;
  };
  // The only server lacks the tag, which makes it true, but has the commit, which makes it false.
  expect([await isNowhere(tag, first), await isNowhere(tip, first)]).toEqual([true, false]);
  expect(await isNowhere(tag, first, "http://localhost:9/a.git")).toBeUndefined(); // it may have it
});

test("a history ends where all servers end it, not where one of them does", async () => {
  const host = new GitHost(folder);
  const commits = [1, 2, 3].map(
    (i) => `commit refs/heads/main\ncommitter Ada <a@b> 170000000${i} +0000\ndata 1\n${i}\n`,
  );
  const whole = await host.repository("whole.git");
  await git(whole, ["fast-import", "--quiet"], { input: commits.join("") });
  // The file URL is needed because git ignores --depth when it clones from a plain local path.
  await git(folder, ["clone", "-q", "--bare", "--depth=2", `file://${whole}`, "shallow.git"]);
  const shallow = first.replace("a.git", "shallow.git");
  const head = await git(whole, ["rev-parse", "main"]);
  const readFrom = async (...cloneUrls: string[]) => {
    const pool = new GitServerPool({ cloneUrls });
    const history = (await pool.getCommitHistory(head, 9)) ?? [];
    pool.dispose();
    return { count: history.length, isWhole: pool.isWholeHistory(history, 9) };
  };
  // Nine commits are asked for and three exist. The shallow copy alone ends after two, and with no
  // other server to ask that counts as whole. A server out of reach might have more, so the same
  // two are then not whole. With whole.git as the second server the third commit is found.
  expect(await readFrom(shallow)).toEqual({ count: 2, isWhole: true });
  expect(await readFrom(shallow, "http://localhost:9/a.git")).toEqual({ count: 2, isWhole: false });
  expect(await readFrom(shallow, second.replace("a.git", "whole.git"))).toEqual({ count: 3, isWhole: true });
});

test("the histories of a list of branches come in one request", async () => {
  // Without `from`, a commit follows the previous one on its branch in the same stream; the first
  // on main has no parent.
  const commit = (branch: string, i: number, from = "") =>
    `commit refs/heads/${branch}\ncommitter Ada <a@b> ${1_700_000_000 + i} +0000\ndata 1\nx\n${from}\n`;
  const names = Array.from({ length: 40 }, (_, i) => `topic-${i}`);
  // Main gets 20 commits and each of the 40 topics one more on top of its tip, so each topic has
  // 21, enough for the 15 read below.
  const commits = [
    ...names.slice(0, 20).map((_, i) => commit("main", i)),
    ...names.map((name, i) => commit(name, 20 + i, "from refs/heads/main\n")),
  ];
  const repository = await new GitHost(folder).repository("topics.git");
  await git(repository, ["fast-import", "--quiet"], { input: commits.join("") });
  const refs = await git(repository, ["for-each-ref", "--format=%(objectname)", "refs/heads/topic-*"]);
  const tips = refs.split("\n");

  const send = fetch;
  let packs = 0;
  vi.stubGlobal("fetch", (url: string, init?: RequestInit) => {
    // Packs are requested by POST, while the list of refs comes by GET and isn't counted.
    if (init?.method === "POST") packs++;
    return send(url, init);
  });
  const pool = new GitServerPool({ cloneUrls: [first.replace("a.git", "topics.git")] });
  expect(await pool.findTips(tips)).toEqual(new Set(tips));
  const histories = await Promise.all(tips.map((id) => pool.getCommitHistory(id, 15)));
  expect(histories.every((history) => history?.length === 15)).toBe(true);
  // The single POST covers all 40 histories; finding the tips before them took none.
  expect(packs).toBe(1);
  // An id that the server doesn't have is left out of the answer and doesn't spoil the others.
  expect(await pool.findTips([...tips, "d".repeat(40)])).toEqual(new Set(tips));
  pool.dispose();
});

test("a server that leaves out directories is passed over, and nothing of its tree is kept", async () => {
  const send = fetch;
  vi.stubGlobal("fetch", (url: string, init?: RequestInit) => {
    const { body } = init ?? {};
    const isFirst = url.startsWith(first) && typeof body === "string";
    // With the filter tree:1 git sends the root tree but no directories below it. The whole
    // pkt-line is replaced, since its first four hex digits give its length. Only requests to
    // `first` are altered.
    const partial = isFirst ? body.replace(/[0-9a-f]{4}filter .*\n/, encodePktLine("filter tree:1\n")) : body;
    return send(url, { ...init, body: partial });
  });
  const alone = new GitServerPool({ cloneUrls: [first] });
  // With no other server to turn to, an incomplete tree gives undefined instead of a tree with
  // gaps.
  expect(await alone.getTree(tip, 1)).toBeUndefined();
  expect(await alone.getFullTree(tip)).toBeUndefined();
  const pool = new GitServerPool({ cloneUrls: [first, second] });
  const tree = await pool.getTree(tip, 1);
  expect(tree && findTreeEntryByPath(tree, ["src", "main.c"])).toMatchObject({ isDir: false });
  // The file lies two directories down, so it is found only if the trees below the root came from
  // `second`.
  const full = await pool.getFullTree(tip);
  expect(full && findTreeEntryByPath(full.tree, ["src", "deep", "er.c"])).toMatchObject({ isDir: false });
  alone.dispose();
  pool.dispose();
});

test("asks no server again for the diff of a commit that the device has", async () => {
  const repository = await new GitHost(folder).repository("two.git");
  // Each commit adds a file named after its text, and the second builds on the first: the newer
  // tree has two files, the older one, hence [2, 1].
  const commit = (text: string) =>
    `commit refs/heads/main\ncommitter Ada <a@b> 1700000000 +0000\ndata 1\n${text}\nM 100644 inline ${text}\ndata 1\n${text}\n`;
  await git(repository, ["fast-import", "--quiet"], { input: commit("1") + commit("2") });
  const [newer = "", older = ""] = (await git(repository, ["rev-list", "main"])).split("\n");
  const send = vi.fn(fetch);
  vi.stubGlobal("fetch", send);
  const visit = async () => {
    vi.resetModules(); // as after a reload: the database stays, memory doesn't
    // Imported again after the reset, because the class imported at the top would still hold its
    // modules' memory.
    const { GitServerPool } = await import("./git-server-pool");
    const pool = new GitServerPool({ cloneUrls: [first.replace("a.git", "two.git")] });
    pool.prepareCommitDiff(newer);
    const range = await pool.getCommitRange(newer, older);
    pool.dispose();
    return [range?.tipTree.files.length, range?.baseTree.files.length];
  };
  expect(await visit()).toEqual([2, 1]);
  // Data may reach the database only after a visit has returned, so visits are repeated until one
  // needs no request. The count is cleared before each, or earlier requests would fail it.
  await vi.waitFor(async () => {
    send.mockClear();
    expect(await visit()).toEqual([2, 1]);
    expect(send).not.toHaveBeenCalled();
  });
});

test("a server out of reach is waited for once, and those that become known meanwhile are asked as well", async () => {
  const repository = await new GitHost(folder).repository("moved.git");
  await git(repository, ["fast-import", "--quiet"], {
    input: "commit refs/heads/main\ncommitter Ada <a@b> 1700000000 +0000\ndata 1\nm\n",
  });
  const commit = await git(repository, ["rev-parse", "main"]);
  const send = fetch;
  const requests: string[] = [];
  vi.stubGlobal("fetch", async (url: string, init?: RequestInit) => {
    // Only `second` is really reached. Requests to `first` are noted and fail after a delay, the
    // GET sooner than the POST.
    if (url.startsWith(new URL(second).origin)) return send(url, init);
    const method = init?.method ?? "GET";
    requests.push(method);
    await new Promise((resolve) => setTimeout(resolve, method === "GET" ? 50 : 100));
    throw new Error("the git server stopped answering");
  });
  const pool = new GitServerPool({ cloneUrls: [first.replace("a.git", "moved.git")] });
  pool.subscribe(() => {});
  const read = async () => {
    pool.prepareTree(commit, 0);
    pool.prepareTree(commit, 0);
    return pool.getTree(commit, 0);
  };
  expect(await read()).toBeUndefined();
  // Two preparations and one read of the same tree share their requests: one GET and one POST, not
  // three of each.
  expect(requests.sort()).toEqual(["GET", "POST"]);
  // Not awaited yet, so that `second` is added while the read is under way. As `first` only fails,
  // a tree can come from nowhere else.
  const reading = read();
  pool.addUrls([second.replace("a.git", "moved.git")]);
  expect(await reading).toBeDefined();
  pool.dispose();
});
