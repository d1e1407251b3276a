/*
 * Pushes objects made by this code to a real git host and has git clone and check them, then feeds
 * the request builder and the report parser by hand without a server. The tests that push or read
 * refs share one host and one repository, which starts empty. The host refuses pushes unless its
 * conduct allows them, so the test that forbids them allows them again. Where no request should go
 * out, the host's log is counted before and after.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { branchRef, tagRef } from "@/lib/ref-name";
import { type Door, openDoor } from "../../../world/doors";
import { git } from "../../../world/git";
import { GitHost } from "../../../world/git-host";
import { makeCommitObject } from "../objects/commit-objects";
import { makeBlobObject, ZERO_OBJECT_ID } from "../objects/git-objects";
import { writePackfile } from "../objects/packfile-writer";
import { makeTreeObject } from "../objects/tree-objects";
import { encodePktLine, FLUSH } from "./pkt-lines";
import { parseReportStatus, type RefUpdate, receivePackCommands, sendReceivePack } from "./receive-pack";
import { fetchReceivePackRefs } from "./ref-advertisement";

let folder: string;
let host: GitHost;
let door: Door;
let url: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "push-"));
  host = new GitHost(folder);
  host.conduct.allowsPush = true;
  door = await openDoor("plain", () => host);
  url = `http://localhost:${door.port}/garden.git`;
  await host.repository("garden.git");
});
afterAll(async () => {
  await door.close();
  await rm(folder, { recursive: true });
});
afterEach(() => vi.unstubAllGlobals());

/**
 * Refs are read with GET, so this counts just the requests that carry a push.
 */
const posts = () => host.requests.filter(({ method }) => method === "POST").length;

test("a first commit is pushed, cloned, moved and deleted", async () => {
  const blob = await makeBlobObject(new TextEncoder().encode("# Garden\n"));
  const tree = await makeTreeObject([{ mode: "100644", name: "README.md", hash: blob.hash }]);
  const ada = { name: "Ada", email: "ada@example.org", timestamp: 1_700_000_000, timezone: "+0000" };
  const fields = { treeHash: tree.hash, author: ada, committer: ada, message: "Plant" };
  const first = await makeCommitObject({ ...fields, parentHashes: [] });
  const second = await makeCommitObject({ ...fields, parentHashes: [first.hash] });
  // Every push below sends this same pack, whether or not the update needs all of its objects.
  const pack = await writePackfile([blob, tree, first, second]);

  // The name has five letters but seven bytes in UTF-8, so a line length counted in characters
  // would be wrong.
  const refName = branchRef("größe");
  // The zero id stands for "no ref": as the old id it creates one, as the new id it deletes one.
  const create = { oldHash: ZERO_OBJECT_ID, newHash: first.hash, refName };
  const push = (...updates: RefUpdate[]) => sendReceivePack(url, updates, pack);
  expect(await push(create)).toMatchObject({ unpackOk: true, refResults: [{ refName, ok: true }] });
  const clone = join(folder, "clone");
  await git(folder, ["clone", "-q", "--bare", url, clone]);
  await git(clone, ["fsck", "--strict", "--full"]);
  expect(await git(clone, ["show", `${refName}:README.md`])).toBe("# Garden");

  const sent = posts();
  // The ref is already where the update wants it, so it counts as done without a push, and there
  // is no raw response to show.
  expect(await push(create)).toMatchObject({ refResults: [{ refName, ok: true }], rawResponse: "" });
  // Deleting a branch that isn't there is likewise done before it begins.
  const nowhere = { oldHash: first.hash, newHash: ZERO_OBJECT_ID, refName: branchRef("none") };
  expect(await push(nowhere)).toMatchObject({ refResults: [{ ok: true }] });
  expect(await push()).toEqual({ unpackOk: true, refResults: [], rawResponse: "" });
  expect(posts()).toBe(sent);

  // The first update is out of date, the second is not.
  const stale = { oldHash: second.hash, newHash: second.hash, refName };
  const tag = { oldHash: ZERO_OBJECT_ID, newHash: second.hash, refName: tagRef("v1") };
  // The branch stands at `first`, which is neither the old id given here nor the new one, so this
  // update fails. The tag is created all the same, and `create` is already fulfilled. Results come
  // in the order of the updates.
  const report = await push({ ...stale, oldHash: tree.hash }, tag, create);
  expect(report.refResults.map(({ ok }) => ok)).toEqual([false, true, true]);
  // Works only because the failed update left the branch at `first`.
  expect(await push({ oldHash: first.hash, newHash: ZERO_OBJECT_ID, refName })).toMatchObject({
    unpackOk: true,
  });
  expect([...(await fetchReceivePackRefs(url)).refs.keys()]).toEqual([tagRef("v1")]);
});

test("a refusal names the repository, and what the server said", async () => {
  host.conduct.allowsPush = false;
  await expect(fetchReceivePackRefs(url)).rejects.toMatchObject({
    name: "GitHttpError",
    message: `Authorization failed (HTTP 403 Forbidden) while attempting to read refs from ${url}.`,
    status: 403,
    requestUrl: `${url}/info/refs?service=git-receive-pack`,
    responseBody: "this host takes no pushes",
  });
  host.conduct.allowsPush = true;
  await expect(fetchReceivePackRefs(url.replace("garden", "none"))).rejects.toThrow(
    `Repository not found (HTTP 404 Not Found) at ${url.replace("garden", "none")}.`,
  );
  // The limit of 2048 bytes takes in the NUL and 2047 letters. The NUL is then removed as a
  // control character, and the ellipsis tells that the text was cut. With no status text the
  // message says just "HTTP 500".
  vi.stubGlobal("fetch", async () => new Response(`\0${"x".repeat(3000)}`, { status: 500 }));
  await expect(fetchReceivePackRefs(url)).rejects.toMatchObject({
    message: `Git server returned HTTP 500 while attempting to read refs from ${url}.`,
    responseBody: `${"x".repeat(2047)}…`,
  });
  // A success status isn't enough: a web page in place of refs is an error too.
  vi.stubGlobal("fetch", async () => new Response("<html>"));
  await expect(fetchReceivePackRefs(url)).rejects.toThrow(`No git data returned from ${url}/info/refs`);
});

test("an aborted push sends nothing", async () => {
  const sent = host.requests.length;
  const update = { oldHash: ZERO_OBJECT_ID, newHash: "1".repeat(40), refName: branchRef("x") };
  // The signal is aborted before the call, so not even the refs may be asked for.
  const push = sendReceivePack(url, [update], new Uint8Array(), AbortSignal.abort());
  await expect(push).rejects.toMatchObject({ name: "AbortError" });
  expect(host.requests.length).toBe(sent);
});

test("capabilities are asked for only when offered", () => {
  const update = { oldHash: "0", newHash: "1", refName: branchRef("x") };
  const request = (...offered: string[]) => receivePackCommands([update, update], offered);
  // Capabilities follow a NUL on the first command only, and "ofs-delta" is left out although
  // offered. The second line has 17 bytes and four digits of length, 21 or hex 15; the first has
  // 26 more, 47 or hex 2f.
  expect(request("delete-refs", "report-status", "ofs-delta")).toBe(
    "002f0 1 refs/heads/x\0report-status delete-refs\n00150 1 refs/heads/x\n0000",
  );
  expect(request()).toBe("00150 1 refs/heads/x\n00150 1 refs/heads/x\n0000");
});

// A bar separates the lines of a report, as each is encoded with its own length. Rows name only
// the fields they are about, since `toMatchObject` ignores the others. In the last row the
// progress line is dropped and the data line loses its band byte before it is read.
test.each([
  ["unpack ok\n|ok refs/heads/a\n", { unpackOk: true, refResults: [{ refName: "refs/heads/a", ok: true }] }],
  ["unpack disk full\n", { unpackOk: false, unpackStatus: "disk full" }],
  [
    "ng refs/heads/a not allowed here\n",
    { refResults: [{ refName: "refs/heads/a", ok: false, reason: "not allowed here" }] },
  ],
  ["ng refs/heads/a\n", { refResults: [{ refName: "refs/heads/a", ok: false, reason: "unknown error" }] }],
  ["ERR no such repository\n", { unpackOk: false, serverError: "no such repository" }],
  ["\x02working\n|\x01unpack ok\n", { unpackOk: true, refResults: [] }],
])("reads the report %j", (lines, report) => {
  const response = lines.split("|").map(encodePktLine).join("") + FLUSH;
  expect(parseReportStatus(response)).toMatchObject(report);
  // An error on band 3 is thrown, unlike an "ERR" line, which comes back in the report as
  // `serverError`.
  expect(() => parseReportStatus(encodePktLine("\x03hook failed\n"))).toThrow(
    "git server error: hook failed",
  );
});
