import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { git } from "../../../world/git";
import type { TextDifference } from "../file-diff";
import { makeHunks } from "./make-hunks";
import { parseUnifiedDiff } from "./unified-diff-parser";

vi.setConfig({ testTimeout: 60_000 }); // many comparisons, on a machine that may be busy

function difference(before: Uint8Array, after: Uint8Array): TextDifference {
  const steps = makeHunks(before, after);
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

/** The same "random" numbers in every run. */
function dice(seed: number) {
  let state = seed;
  return (sides: number) => {
    state = (state * 1103515245 + 12345) % 2 ** 31;
    return Math.floor((state / 2 ** 31) * sides);
  };
}

/** Copies, removes, repeats and rewrites lines, as people and merges do. */
function edit(lines: readonly string[], edits: number, roll: (sides: number) => number): string[] {
  const edited = [...lines];
  for (let done = 0; done < edits; done++) {
    const at = roll(edited.length);
    const count = 1 + roll(8);
    const from = roll(lines.length);
    const kind = roll(4);
    if (kind === 0) edited.splice(at, count);
    else if (kind === 1) edited.splice(at, 0, ...lines.slice(from, from + count));
    else if (kind === 2) edited.splice(at, 0, ...edited.slice(at, at + count));
    else edited[at] = `${edited[at]} // ${roll(3)}`;
  }
  return edited;
}

test("changes are found where git finds them", async () => {
  const folder = await mkdtemp(join(tmpdir(), "hunks-"));
  const source = (await readFile(join(import.meta.dirname, "../../lib/compare-lines.ts"), "utf8")).split(
    "\n",
  );
  // Few different lines, of which no two neighbours tell where they belong.
  const roll = dice(11);
  const alike = Array.from({ length: 3000 }, () => `${"  ".repeat(roll(4))}word ${roll(40)}`);
  const shuffled = Array.from({ length: 3000 }, () => `${"  ".repeat(roll(4))}word ${roll(40)}`);
  // The same word in two encodings, line ends of two systems, and blanks that are none to git.
  const odd = [" caf\xc3\xa9", " caf\xe9", "  tea\r", "  tea", "", "\f", "\xa0x", "}"];
  const mixed = Array.from({ length: 60 }, () => odd[roll(odd.length)] ?? "");
  const cases = [
    ...Array.from({ length: 20 }, (_, round) => [source, edit(source, 2 + round * 3, dice(round))]),
    ...Array.from({ length: 20 }, () => [mixed, edit(mixed, 4, roll)]),
    [alike, edit(alike, 500, roll)],
    [alike, shuffled],
  ];
  for (const [before = [], after = []] of cases) {
    const old = Buffer.from(before.join("\n"), "latin1");
    const fresh = Buffer.from(after.join("\n"), "latin1");
    await writeFile(join(folder, "old"), old);
    await writeFile(join(folder, "new"), fresh);
    const said = await git(folder, ["diff", "--no-index", "old", "new"]).catch(
      (error: Error) => error.message,
    );
    const { hunks, ...counts } = difference(old, fresh);
    // Git's output was read as UTF-8, whatever it was.
    const asRead = hunks.map(({ changes, ...hunk }) => ({
      ...hunk,
      changes: changes.map(({ notUtf8, text, ...line }) => ({
        ...line,
        text: notUtf8 ? text.replace(/[^\0-\x7f]/g, "\ufffd") : text,
      })),
    }));
    expect(parseUnifiedDiff(said.slice(said.indexOf("diff --git")))).toMatchObject([
      { ...counts, hunks: asRead },
    ]);
  }
  await rm(folder, { recursive: true });
});
