/*
 * Compares the merging and applying of patch series with what git itself makes of the same
 * commits. A real repository is served with small branches; patches are taken from it as mails,
 * published as events, and given to mergePatchChain, which joins them to a target by a merge, or
 * to applyPatchChainToTip, which puts them on its tip. Results are checked against git merge-tree
 * and git am, or stored in the repository and read back with git. The later tests cover series
 * that have to be refused.
 */
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type PatchEvent, patchEvent } from "@/events/items/patch-event";
import type { PackableObject } from "@/git/objects/git-objects";
import { writePackfile } from "@/git/objects/packfile-writer";
import { GitServerPool } from "@/git/pool/git-server-pool";
import { type BranchServer, type ChangedFiles, serveBranches } from "../../../world/branch-server";
import { git } from "../../../world/git";
import { type PatchMail, patchMails, publishPatch } from "../../../world/patch-mails";
import { applyPatchChainToTip } from "./apply-patch-series";
import { mergePatchChain } from "./merge-patch-chain";

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 }); // git runs for every step

const lines = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => `line ${from + index}\n`).join("");

/**
 * Three lines stand on either side of the state, as many as git shows around a change by default.
 * A patch of the state thus sees the whole section and nothing outside it.
 */
const section = (state: string) => `{\n  a\n  b\n  ${state}\n  c\n  d\n}\n`;

let server: BranchServer;
let pool: GitServerPool;
const { signal } = new AbortController();
const maintainer = { name: "Mo", email: "mo@example.org", timestamp: 1_700_009_000, timezone: "+0100" };

/**
 * "two<one" is a branch two with one commit on top of one, so main..three is a series of three
 * commits. A file that is undefined is removed: "moved" takes a.txt away and adds the same text as
 * z/a.txt, which makes it a rename.
 */
const branches: Record<string, ChangedFiles> = {
  main: { "a.txt": lines(1, 40), "b/only.txt": lines(1, 9), "c.txt": "c\n" },
  "one<main": { "a.txt": `start\n${lines(1, 40)}`, "new.txt": "new\n" },
  "two<one": {
    "a.txt": `start\n${lines(1, 19)}${lines(21, 40)}`,
    "d/new.txt": "new\n",
    "new.txt": undefined,
  },
  "three<two": { "c.txt": undefined },
  "moved<main": { "a.txt": undefined, "z/a.txt": lines(1, 40) },
  "edited<moved": { "z/a.txt": lines(1, 20) + lines(22, 40) },
  "apart<main": { "a.txt": `${lines(1, 39)}end\n`, "b/only.txt": undefined },
  "same-name<main": { "new.txt": "another\n" },
  "same-file<main": { "new.txt": "new\n" },
  "changed<main": { "c.txt": "c\nmore\n" },
  "latin-1<main": { "c.txt": Buffer.from("c\ncafé\n", "latin1") },
  "odd-sign<main": { "c.txt": "c\n\ufffd\n" },
  "trial<main": { config: lines(1, 30) + section("off") },
  "trial-on<trial": { config: lines(1, 30) + section("on") },
  "one-section<main": { config: section("off") },
  "two-sections<main": { config: section("off") + lines(1, 9) + section("off") },
  "same-line<main": { "a.txt": `${lines(1, 19)}20\n${lines(21, 40)}` },
};

// All tests share this repository. They may add objects or clone it, but none moves its branches,
// so the ids of the targets stay the same.
beforeAll(async () => {
  server = await serveBranches(branches);
  pool = new GitServerPool({ cloneUrls: [server.cloneUrl] });
});
afterAll(async () => {
  pool.dispose();
  await server.close();
});

const publish = (mails: readonly PatchMail[]): PatchEvent[] =>
  mails.map((mail) => patchEvent(publishPatch(mail)));

/** Takes objects as a server does that trusts nobody. */
const store = async (objects: readonly PackableObject[]) =>
  git(server.repository, ["index-pack", "--strict", "--stdin"], {
    input: Buffer.from(
      await writePackfile([...new Map(objects.map((object) => [object.hash, object])).values()]),
    ),
  });

test.each([
  ["three", "main"],
  ["three", "apart"],
  ["edited", "apart"],
])("merging the series %s into %s is what git makes of its commits", async (series, target) => {
  const patches = publish(await patchMails(server.repository, `main..${series}`));
  const [base, targetHead] = [await server.idOf("main"), await server.idOf(target)];
  const merged = await mergePatchChain(pool, { patches, base, targetHead }, signal);
  const tree = await git(server.repository, ["merge-tree", "--write-tree", target, series]);
  // The merged tip is the id of the real branch, so the commits rebuilt from the patches are the
  // same down to the last byte.
  expect(merged).toMatchObject({ tree, mergedTip: await server.idOf(series), allHashesVerified: true });
});

test("patches that give other commits than they name are merged as what they give", async () => {
  const mails = await patchMails(server.repository, "main..three");
  // Another committer gives each commit another id than its patch names. The signature tag is
  // replaced too, to see which commits still carry one.
  const signed = mails.map(({ content, tags }) => ({
    content,
    tags: tags.map(([name = "", ...rest]) =>
      name === "committer"
        ? ["committer", "Bo", "", "1700000000"]
        : name === "commit-pgp-sig"
          ? [name, "signed"]
          : [name, ...rest],
    ),
  }));
  const [base, targetHead] = [await server.idOf("main"), await server.idOf("apart")];
  const merged = await mergePatchChain(pool, { patches: publish(signed), base, targetHead }, signal);
  // Failures come back as a value with a reason. Throwing it shows the reason in the test's output
  // and leaves the type of a success.
  if ("reason" in merged) throw new Error(merged.reason);
  expect(merged.allHashesVerified).toBe(false);
  // git can only read the new commits below once they are in its repository.
  await store(merged.objects);
  expect(await git(server.repository, ["log", "--format=%an %cn %s", `${base}..${merged.mergedTip}`])).toBe(
    "Ada Ü. Hedge Bo Change something\nAda Ü. Hedge Bo Change something\nAda Ü. Hedge Bo Change something",
  );
  // Only the commits differ from the original ones: the files they lead to are the same.
  expect(await git(server.repository, ["rev-parse", `${merged.mergedTip}^{tree}`])).toBe(
    await server.idOf("three^{tree}"),
  );
  const signatures = await git(server.repository, ["log", "--format=%H", `${base}..${merged.mergedTip}`]);
  const headers = await Promise.all(
    signatures.split("\n").map((id) => git(server.repository, ["cat-file", "commit", id])),
  );
  // The log begins with the newest commit, so the last entry is the first patch: it alone keeps
  // its signature.
  expect(headers.map((text) => text.includes("gpgsig"))).toEqual([false, false, true]);
});

test("a series on the tip of a branch is what git am makes of it", async () => {
  const work = join(server.folder, "work");
  await git(server.folder, ["clone", "-q", server.repository, work]);
  await git(work, ["checkout", "-q", "apart"]);
  const series = await git(server.repository, ["format-patch", "--stdout", "main..three"]);
  // The outputs compared in these tests have no line break at their end, so the mails get theirs
  // back here.
  await git(work, ["am", "-q"], { input: `${series}\n` });
  const patches = publish(await patchMails(server.repository, "main..three"));
  const targetHead = await server.idOf("apart");
  const applied = await applyPatchChainToTip(pool, { patches, targetHead, committer: maintainer }, signal);
  if ("reason" in applied) throw new Error(applied.reason);
  await store(applied.objects);
  // Trees are compared and not commits, as the committer and the time are part of a commit's id.
  expect(applied.treeHash).toBe(await git(work, ["rev-parse", "HEAD^{tree}"]));
  expect(
    await git(server.repository, [
      "log",
      "--format=%an %cn %s",
      `${targetHead}..${applied.newTipCommitHash}`,
    ]),
  ).toBe(
    "Ada Ü. Hedge Mo Change something\nAda Ü. Hedge Mo Change something\nAda Ü. Hedge Mo Change something",
  );
});

test.each([
  ["three", "same-name", ["new.txt: Another file exists at this path"]],
  ["three", "same-file", "applies"],
  ["three", "changed", ["c.txt: Patch failed to apply cleanly against tip"]],
  ["three", "same-line", ["a.txt: Patch failed to apply cleanly against tip"]],
  ["latin-1", "apart", ["c.txt: Some letters were lost when the patch was published"]],
  ["odd-sign", "apart", "applies"],
  ["two", "three", ["a.txt: Patch failed to apply cleanly against tip"]],
])("the series %s on the tip of %s gives %j", async (series, target, expected) => {
  const patches = publish(await patchMails(server.repository, `main..${series}`));
  const targetHead = await server.idOf(target);
  const applied = await applyPatchChainToTip(pool, { patches, targetHead, committer: maintainer }, signal);
  // A series that applied gives false here, which becomes "applies" below. An empty list of
  // conflicts would count as true and fail the comparison.
  const conflicts = "reason" in applied && applied.conflicts.map(({ path, reason }) => `${path}: ${reason}`);
  expect(conflicts || "applies").toEqual(expected);
});

// Neither target has the commit that the patch was made for. There, 30 lines come before the
// section; "one-section" has it at the very top, so the place can only be found by the lines
// around the change. "two-sections" has those lines twice, and either place could be meant.
test("a series for a commit of its author's own is put on the tip only where there is no doubt about the place", async () => {
  const patches = publish(await patchMails(server.repository, "trial..trial-on"));
  const applyTo = async (target: string) => {
    const targetHead = await server.idOf(target);
    return applyPatchChainToTip(pool, { patches, targetHead, committer: maintainer }, signal);
  };
  expect(await applyTo("one-section")).toMatchObject({ treeHash: expect.any(String) });
  expect(await applyTo("two-sections")).toMatchObject({ conflicts: [{ path: "config" }] });
});

test("a mail in which only git would find another change isn't merged", async () => {
  const [mail] = await patchMails(server.repository, "main..one");
  if (!mail) throw new Error("git wrote no patch");
  // In quoted-printable, =0A is a line break. Read as it stands, the hidden change is one long
  // line; decoded, it is a whole diff that adds "more" to c.txt.
  const [name, change] = ["a/c.txt b/c.txt", "@@ -1 +1,2 @@=0A c=0A+more"];
  const hidden = `diff --git ${name}=0A--- a/c.txt=0A+++ b/c.txt=0A${change}`;
  // The header is folded over two lines, which mail allows, so a search for it on a single line
  // would miss it. The hidden diff goes right below the "---" that ends the commit message, ahead
  // of the real one.
  const content = mail.content
    .replace("\nSubject: ", "\nContent-Transfer-Encoding:\n quoted-printable\nSubject: ")
    .replace("\n---\n", `\n---\n${hidden}\n`);
  const work = join(server.folder, "encoded");
  await git(server.folder, ["clone", "-q", "-b", "main", server.repository, work]);
  await git(work, ["am", "-q"], { input: `${content}\n` });
  // Shows that git am does change c.txt by this mail. Without that, the refusal below would prove
  // nothing.
  expect(await git(work, ["show", "--format=", "--name-only"])).toContain("c.txt");

  const patches = publish([{ content, tags: mail.tags }]);
  const targetHead = await server.idOf("main");
  const applied = await applyPatchChainToTip(pool, { patches, targetHead, committer: maintainer }, signal);
  // The wording is checked too, as a mere conflict would also come with a reason.
  expect(applied).toMatchObject({ reason: expect.stringContaining("encoded mail") });
});

test("several commits in one patch are refused where one moves what another has changed", async () => {
  const [first] = await patchMails(server.repository, "main..one");
  const [last] = await patchMails(server.repository, "main..moved");
  if (!first || !last) throw new Error("git wrote no patches");
  // Two mails in one event: the first adds a line to a.txt, the second moves a.txt as it was on
  // main to z/a.txt. The tags are those of the last commit.
  const patches = publish([{ content: first.content + last.content, tags: last.tags }]);
  const targetHead = await server.idOf("main");
  const applied = await applyPatchChainToTip(pool, { patches, targetHead, committer: maintainer }, signal);
  // The conflict is told by the path that the file was to move to, and a.txt isn't listed beside
  // it.
  expect("reason" in applied && applied.conflicts.map(({ path }) => path)).toEqual(["z/a.txt"]);
});
