import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type PatchEvent, patchEvent } from "@/events/items/patch-event";
import type { PackableObject } from "@/git/objects/git-objects";
import { writePackfile } from "@/git/objects/packfile-writer";
import { GitServerPool } from "@/git/pool/git-server-pool";
import { type Door, openDoor } from "../../../world/doors";
import { git } from "../../../world/git";
import { GitHost } from "../../../world/git-host";
import { type PatchMail, patchMails, publishPatch } from "../../../world/patch-mails";
import { HistoryWriter } from "../../../world/sample/build-repository";
import { applyPatchChainToTip } from "./apply-patch-series";
import { mergePatchChain } from "./merge-patch-chain";

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 }); // git runs for every step

const lines = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => `line ${from + index}\n`).join("");

let folder: string;
let repository: string;
let door: Door;
let pool: GitServerPool;
const { signal } = new AbortController();
const maintainer = { name: "Mo", email: "mo@example.org", timestamp: 1_700_009_000, timezone: "+0100" };

type Files = Record<string, string | undefined>;
/** Branches of one commit each, by name; each begins at the end of the one named after its name. */
const branches: Record<string, Files> = {
  main: { "a.txt": lines(1, 40), "b/only.txt": lines(1, 9), "c.txt": "c\n" },
  "one<main": { "a.txt": `start\n${lines(1, 40)}`, "new.txt": "new\n" },
  "two<one": {
    "a.txt": `start\n${lines(1, 19)}${lines(21, 40)}`,
    "d/new.txt": "new\n",
    "new.txt": undefined,
  },
  "three<two": { "c.txt": undefined },
  "apart<main": { "a.txt": `${lines(1, 39)}end\n`, "b/only.txt": undefined },
  "same-name<main": { "new.txt": "another\n" },
  "same-file<main": { "new.txt": "new\n" },
  "changed<main": { "c.txt": "c\nmore\n" },
  "same-line<main": { "a.txt": `${lines(1, 19)}20\n${lines(21, 40)}` },
};

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "series-"));
  const host = new GitHost(folder);
  repository = await host.repository("garden.git");
  const history = new HistoryWriter();
  const marks = new Map<string, number>();
  for (const [key, files] of Object.entries(branches)) {
    const [name = "", parent] = key.split("<");
    const mark = history.commit({
      ref: `refs/heads/${name}`,
      parents: parent ? [marks.get(parent) ?? 0] : [],
      author: { name: "Ada", email: "ada@example.org" },
      time: 1_700_000_000 + marks.size,
      message: `Do ${name}`,
      tree: "changes",
      files: Object.entries(files),
    });
    marks.set(name, mark);
  }
  const input = Buffer.concat(history.parts.map((part) => Buffer.from(part)));
  await git(repository, ["fast-import", "--quiet", "--date-format=raw"], { input });
  door = await openDoor("plain", () => host);
  pool = new GitServerPool({ cloneUrls: [`http://localhost:${door.port}/garden.git`] });
});
afterAll(async () => {
  pool.dispose();
  await door.close();
  await rm(folder, { recursive: true });
});

const idOf = (name: string) => git(repository, ["rev-parse", name]);
const publish = (mails: readonly PatchMail[]): PatchEvent[] =>
  mails.map((mail) => patchEvent(publishPatch(mail)));

/** Takes objects as a server does that trusts nobody. */
const store = async (objects: readonly PackableObject[]) =>
  git(repository, ["index-pack", "--strict", "--stdin"], {
    input: Buffer.from(
      await writePackfile([...new Map(objects.map((object) => [object.hash, object])).values()]),
    ),
  });

test("a series is merged with what its branch has become, as git merges its commits", async () => {
  const patches = publish(await patchMails(repository, "main..three"));
  const base = await idOf("main");
  for (const target of ["main", "apart"]) {
    const targetHead = await idOf(target);
    const merged = await mergePatchChain(pool, { patches, base, targetHead }, signal);
    const treeHash = await git(repository, ["merge-tree", "--write-tree", target, "three"]);
    const mergedTip = await idOf("three");
    expect(merged).toMatchObject({ treeHash, mergedTip, allHashesVerified: true });
  }
});

test("patches that give other commits than they name are merged as what they give", async () => {
  const mails = await patchMails(repository, "main..three");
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
  const [base, targetHead] = [await idOf("main"), await idOf("apart")];
  const merged = await mergePatchChain(pool, { patches: publish(signed), base, targetHead }, signal);
  if ("reason" in merged) throw new Error(merged.reason);
  expect(merged.allHashesVerified).toBe(false);
  await store(merged.objects);
  expect(await git(repository, ["log", "--format=%an %cn %s", `${base}..${merged.mergedTip}`])).toBe(
    "Ada Bo Do three\nAda Bo Do two\nAda Bo Do one",
  );
  expect(await git(repository, ["rev-parse", `${merged.mergedTip}^{tree}`])).toBe(await idOf("three^{tree}"));
  const signatures = await git(repository, ["log", "--format=%H", `${base}..${merged.mergedTip}`]);
  const headers = await Promise.all(
    signatures.split("\n").map((id) => git(repository, ["cat-file", "commit", id])),
  );
  expect(headers.map((text) => text.includes("gpgsig"))).toEqual([false, false, true]);
});

test("a series on the tip of a branch is what git am makes of it", async () => {
  const work = join(folder, "work");
  await git(folder, ["clone", "-q", repository, work]);
  await git(work, ["checkout", "-q", "apart"]);
  const series = await git(repository, ["format-patch", "--stdout", "main..three"]);
  await git(work, ["am", "-q"], { input: `${series}\n` });
  const patches = publish(await patchMails(repository, "main..three"));
  const targetHead = await idOf("apart");
  const applied = await applyPatchChainToTip(pool, { patches, targetHead, committer: maintainer }, signal);
  if ("reason" in applied) throw new Error(applied.reason);
  await store(applied.objects);
  expect(applied.treeHash).toBe(await git(work, ["rev-parse", "HEAD^{tree}"]));
  expect(
    await git(repository, ["log", "--format=%an %cn %s", `${targetHead}..${applied.newTipCommitHash}`]),
  ).toBe("Ada Mo Do three\nAda Mo Do two\nAda Mo Do one");
});

test.each([
  ["three", "same-name", ["new.txt: Another file exists at this path"]],
  ["three", "same-file", "applies"],
  ["three", "changed", ["c.txt: Patch failed to apply cleanly against tip"]],
  ["three", "same-line", ["a.txt: Patch failed to apply cleanly against tip"]],
  ["two", "three", ["a.txt: Patch failed to apply cleanly against tip"]],
])("the series %s on the tip of %s gives %j", async (series, target, expected) => {
  const patches = publish(await patchMails(repository, `main..${series}`));
  const targetHead = await idOf(target);
  const applied = await applyPatchChainToTip(pool, { patches, targetHead, committer: maintainer }, signal);
  const conflicts = "reason" in applied && applied.conflicts.map(({ path, reason }) => `${path}: ${reason}`);
  expect(conflicts || "applies").toEqual(expected);
});
