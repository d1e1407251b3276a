/*
 * Checks that diffTreeFiles gives up with an error when a small structure of shared trees unfolds
 * into too many directories.
 */
import { expect, test } from "vitest";
import type { FullTree } from "@/git/objects/tree-objects";
import { diffTreeFiles } from "./tree-diff";

test("a few trees that stand for billions of files are given up", () => {
  const empty: FullTree = { directories: [], files: [] };
  let bomb = empty;
  for (let level = 0; level < 20; level++) {
    const directory = { hash: `${level}`, mode: "40000", content: bomb };
    // Both names point to the same object, so 20 levels need only 20 pairs but unfold to 2^20
    // innermost directories. No file is ever found: the limit of 200,000 is reached because each
    // visited directory counts as well.
    bomb = {
      directories: [
        { ...directory, name: "a" },
        { ...directory, name: "b" },
      ],
      files: [],
    };
  }
  // The spread drains the generator; merely calling it would run none of its code and throw
  // nothing.
  expect(() => [...diffTreeFiles(empty, bomb)]).toThrow("Too many files");
});
