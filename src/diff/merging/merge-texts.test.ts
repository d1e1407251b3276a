/*
 * Holds mergeTexts against git on 600 random triples of texts. Each triple becomes one file in
 * three commits, so that a single git merge of target and branch settles them all. Its tree gives
 * the expected blob of each file, and its list of conflicts tells which files have none. The same
 * triples go through mergeTexts, whose results are hashed as blobs to compare them.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { hashGitBlob } from "@/git/objects/git-objects";
import { git } from "../../../world/git";
import { HistoryWriter } from "../../../world/sample/build-repository";
import { mergeTexts } from "./merge-texts";
import { dice } from "./test-merges";

vi.setConfig({ testTimeout: 30_000 }); // git runs, on a machine that may be busy

function merge(base: string, target: string, branch: string): string | undefined {
  // Latin1 turns each of these characters into one byte and back, so a line with \xe9, which isn't
  // valid UTF-8 here, comes through unchanged.
  const [ofBase, ofTarget, ofBranch] = [base, target, branch].map((text) => Buffer.from(text, "latin1"));
  const steps = mergeTexts(ofBase as Buffer, ofTarget as Buffer, ofBranch as Buffer);
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value && Buffer.from(step.value).toString("latin1");
  }
}

/** Three versions of a text, with lines that repeat as they do in programs. */
function randomTexts(seed: number): [string, string, string] {
  const { roll } = dice(seed);
  // The fewer numbers there are to draw from, the more often equal lines occur, and the harder it
  // is to tell which of them belong together.
  const variety = 1 + roll(60);
  const newLine = () => {
    const words = ["}", "", "  return x;", "caf\xe9", `call(${roll(variety)});`, `let v${roll(variety)};`];
    return words[roll(words.length)] + (seed % 5 === 0 && roll(3) === 0 ? "\r\n" : "\n");
  };
  const newLines = (count: number) => Array.from({ length: count }, newLine);
  const base = newLines(roll(seed % 10 === 0 ? 400 : 40));
  const edited = () => {
    const lines = [...base];
    for (let edits = roll(5); edits > 0; edits--) {
      const [at, from, count] = [roll(lines.length + 1), roll(lines.length + 1), 1 + roll(4)];
      const kind = roll(4);
      if (kind === 0) lines.splice(at, count);
      else if (kind === 1) lines.splice(at, 0, ...lines.slice(from, from + count));
      else lines.splice(at, roll(3), ...newLines(roll(3)));
    }
    const text = lines.join("");
    // Without its last character, a text ends in a line that has no newline, or in a lone \r where
    // that line ended in \r\n.
    return roll(6) === 0 ? text.slice(0, -1) : text;
  };
  const [target, branch] = [edited(), edited()];
  return [base.join(""), target, roll(8) === 0 ? target : branch];
}

test("two versions of a text are merged as git merges them, or not at all where it finds a conflict", async () => {
  const texts = Array.from({ length: 600 }, (_, seed) => randomTexts(seed));
  const repository = await mkdtemp(join(tmpdir(), "merge-"));
  await git(repository, ["init", "-q", "--bare"]);
  const history = new HistoryWriter();
  const commit = (ref: string, version: 0 | 1 | 2, parents: number[]) =>
    history.commit({
      ref: `refs/heads/${ref}`,
      parents,
      author: { name: "Ada", email: "ada@example.org" },
      time: 1_700_000_000,
      message: ref,
      tree: "whole",
      files: [
        ["always", "here"],
        ...texts.map((versions, i): [string, Buffer] => [`${i}`, Buffer.from(versions[version], "latin1")]),
      ],
    });
  const base = commit("base", 0, []);
  commit("target", 1, [base]);
  commit("branch", 2, [base]);
  const input = Buffer.concat(history.parts.map((part) => Buffer.from(part)));
  await git(repository, ["fast-import", "--quiet", "--date-format=raw"], { input });
  // It ends with 1 when there are conflicts, and still writes the tree.
  const script = "git merge-tree --write-tree --name-only --no-messages target branch || true";
  const [tree = "", ...conflicts] = (await git(repository, ["-c", `alias.m=!${script}`, "m"])).split("\n");
  // A row has mode, type, id and path, with a tab before the path, so splitting at white space
  // gives four fields. That works because no path here contains a space.
  const rows = (await git(repository, ["ls-tree", tree])).split("\n").map((row) => row.split(/\s/));
  const merged = new Map(rows.map(([, , id = "", path = ""]) => [path, id]));

  const clean = await Promise.all(
    texts.map(async (versions, i) => {
      const text = merge(...versions);
      const result = text === undefined ? "conflict" : await hashGitBlob(Buffer.from(text, "latin1"));
      // Files in conflict stand in the tree of git too, with marks in them, so the list of
      // conflicts has to be asked first.
      expect([i, result]).toEqual([i, conflicts.includes(`${i}`) ? "conflict" : merged.get(`${i}`)]);
      return result !== "conflict";
    }),
  );
  // Both outcomes must occur, or half of the comparison was never put to the test.
  expect(new Set(clean).size).toBe(2);
  await rm(repository, { recursive: true });
});
