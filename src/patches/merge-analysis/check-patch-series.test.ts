import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { patchEvent } from "@/events/items/patch-event";
import { GitServerPool } from "@/git/pool/git-server-pool";
import { type BranchServer, serveBranches } from "../../../world/branch-server";
import { git } from "../../../world/git";
import { patchMails, publishPatch } from "../../../world/patch-mails";
import { checkPatchSeries } from "./check-patch-series";

let server: BranchServer;
let pool: GitServerPool;

beforeAll(async () => {
  server = await serveBranches({
    main: { a: "1\n", plants: "ash\nbay\nelm\nfir\nivy\nyew\n" },
    "one<main": { b: "1\n" },
    "two<one": { b: "2\n" },
    "later<two": { a: "2\n" },
    "apart<main": { a: "3\n" },
    "worded<main": { plants: "ash\nbay\nelm\nfir\nivy\nyew\nbox\n" },
    "worded-and-drawn<worded": { "leaves/box.ico": "\0\0" },
    "drawing<main": { a: undefined, "leaves/oak.ico": "\0", plants: "ash\nbay\nelm\nfir\nivy\noak\n" },
  });
  const work = join(server.folder, "work");
  await git(server.folder, ["clone", "-qb", "apart", server.repository, work]);
  const series = await git(server.repository, ["format-patch", "--stdout", "main..two"]);
  await git(work, ["am", "-q"], { input: `${series}\n` });
  const date = await git(work, ["log", "-1", "--format=%ad", "--date=raw"]);
  await git(work, ["commit", "-q", "--allow-empty", "-m", "Made in the same second", "--date", date]);
  await git(work, ["push", "-q", "origin", "HEAD:applied"]);
  await git(work, ["checkout", "-qb", "half-applied", "HEAD~2"]);
  await git(work, ["checkout", "-qb", "taken-back"]);
  await git(work, ["revert", "--no-edit", "HEAD"]);
  await git(work, ["checkout", "-qb", "reworked", "origin/one"]);
  await writeFile(join(work, "b"), "more\n");
  await git(work, ["commit", "-qa", "--amend", "--no-edit"]);
  await git(work, ["checkout", "-qb", "drawn", "origin/two"]);
  await writeFile(join(work, "plants"), "asp\nbay\nelm\nfir\nivy\nyew\n");
  await git(work, ["commit", "-qam", "Grow aspens"]);
  const drawing = await git(server.repository, ["format-patch", "--stdout", "main..drawing"]);
  await git(work, ["am", "-q"], { input: `${drawing}\n` });
  await git(work, ["rm", "-q", "leaves/oak.ico"]);
  await git(work, ["commit", "-qm", "Go on without pictures"]);
  await git(work, ["checkout", "-qb", "only-drawn", "origin/two"]);
  const onlyDrawing = await git(server.repository, ["format-patch", "--stdout", "worded..worded-and-drawn"]);
  await git(work, ["am", "-q"], { input: `${onlyDrawing}\n` });
  await git(work, ["push", "-q", "origin", "half-applied", "taken-back", "reworked", "drawn", "only-drawn"]);
  pool = new GitServerPool({ cloneUrls: [server.cloneUrl] });
}, 60_000);
afterAll(async () => {
  pool.dispose();
  await server.close();
});

const { signal } = new AbortController();
const fromNowhere = { leftOut: [], isWholeOnBranchOnly: false, cloneUrls: [], committer: "ab".repeat(32) };
const IN_DOUBT = "nothing says whether 1 of the 2 patches of this series still counts";

test.each([
  ["can be merged", "apart", 2, { status: "ready", behindCount: 1, allHashesVerified: true }],
  ["is on the branch already", "later", 2, { status: "already-merged" }],
  [
    "was put on the branch's tip",
    "applied",
    2,
    { status: "already-merged", landing: { message: expect.stringContaining("Change something") } },
  ],
  ["is not merged without its end", "apart", 1, { status: "error" }],
])("a series %s", async (_, target, count, expected) => {
  const mails = await patchMails(server.repository, "main..two");
  const patches = mails.slice(0, count).map((mail) => patchEvent(publishPatch(mail)));
  const [base, targetHead] = [await server.idOf("main"), await server.idOf(target)];
  const series = { ...fromNowhere, patches, base, targetHead };
  expect(await checkPatchSeries(pool, series, signal)).toMatchObject(expected);
});

test.each([
  ["can only be merged locally", "drawing", "two", { status: "local-only" }],
  [
    "can only be merged locally without those before it",
    "worded-and-drawn",
    "only-drawn",
    { status: "local-only" },
  ],
  [
    "is found on the branch",
    "drawing",
    "drawn",
    { status: "already-merged", landing: { parents: [expect.anything()] } },
  ],
])("a patch with a binary file %s", async (_, series, target, expected) => {
  const patches = (await patchMails(server.repository, `main..${series}`)).map((mail) =>
    patchEvent(publishPatch(mail)),
  );
  const [base, targetHead] = [await server.idOf("main"), await server.idOf(target)];
  expect(await checkPatchSeries(pool, { ...fromNowhere, patches, base, targetHead }, signal)).toMatchObject(
    expected,
  );
});

test.each([
  ["a commit of the branch", "main", "ready"],
  ["a commit that was never sent", "one", "error"],
])("what came in place of earlier patches, and stands on %s", async (_, base, status) => {
  const mails = await patchMails(server.repository, base === "main" ? "main..one" : "one..two", ["-N"]);
  const patches = mails.map((mail) => patchEvent(publishPatch(mail)));
  const [from, targetHead] = [await server.idOf(base), await server.idOf("apart")];
  const series = {
    ...fromNowhere,
    patches,
    isWholeOnBranchOnly: true,
    base: from,
    targetHead,
  };
  expect(await checkPatchSeries(pool, series, signal)).toMatchObject({ status });
});

test.each([
  ["is on the branch", "one", "half-applied", { status: "ready" }],
  ["was taken back there", "one", "taken-back", { status: "error", reason: IN_DOUBT }],
  ["is there in an older form", "reworked", "half-applied", { status: "error", reason: IN_DOUBT }],
])("a series sent anew without a patch that %s", async (_, left, target, expected) => {
  const mails = ["half-applied..applied~1", `main..${left}`].map((range) =>
    patchMails(server.repository, range),
  );
  const [patches = [], leftOut = []] = (await Promise.all(mails)).map((mails) =>
    mails.map((mail) => patchEvent(publishPatch(mail))),
  );
  const [base, targetHead] = [await server.idOf("half-applied"), await server.idOf(target)];
  const series = { ...fromNowhere, patches, leftOut, base, targetHead };
  expect(await checkPatchSeries(pool, series, signal)).toMatchObject(expected);
  // Strangers could send hundreds, and everybody's browser would look for them.
  const crowd = { ...series, leftOut: Array.from({ length: 41 }, () => leftOut).flat() };
  expect(await checkPatchSeries(pool, crowd, signal)).toMatchObject({ status: "error" });
});
