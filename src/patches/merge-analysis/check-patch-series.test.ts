import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { patchEvent } from "@/events/items/patch-event";
import { missingPatches } from "@/events/items/patch-series-gaps";
import { GitServerPool } from "@/git/pool/git-server-pool";
import { type BranchServer, serveBranches } from "../../../world/branch-server";
import { git } from "../../../world/git";
import { patchMails, publishPatch } from "../../../world/patch-mails";
import { checkPatchSeries } from "./check-patch-series";

let server: BranchServer;
let pool: GitServerPool;

beforeAll(async () => {
  server = await serveBranches({
    main: { a: "1\n" },
    "one<main": { b: "1\n" },
    "two<one": { b: "2\n" },
    "later<two": { a: "2\n" },
    "apart<main": { a: "3\n" },
  });
  const work = join(server.folder, "work");
  await git(server.folder, ["clone", "-qb", "apart", server.repository, work]);
  const series = await git(server.repository, ["format-patch", "--stdout", "main..two"]);
  await git(work, ["am", "-q"], { input: `${series}\n` });
  const date = await git(work, ["log", "-1", "--format=%ad", "--date=raw"]);
  await git(work, ["commit", "-q", "--allow-empty", "-m", "Made in the same second", "--date", date]);
  await git(work, ["push", "-q", "origin", "HEAD:applied"]);
  pool = new GitServerPool({ cloneUrls: [server.cloneUrl] });
}, 60_000);
afterAll(async () => {
  pool.dispose();
  await server.close();
});

const { signal } = new AbortController();
const fromNowhere = { isWholeOnBranchOnly: false, cloneUrls: [], committer: "ab".repeat(32) };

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
  const missing = missingPatches({ chain: patches, leftOut: [] });
  const series = { ...fromNowhere, patches, missing, base, targetHead };
  expect(await checkPatchSeries(pool, series, signal)).toMatchObject(expected);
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
    missing: undefined,
    isWholeOnBranchOnly: true,
    base: from,
    targetHead,
  };
  expect(await checkPatchSeries(pool, series, signal)).toMatchObject({ status });
});
