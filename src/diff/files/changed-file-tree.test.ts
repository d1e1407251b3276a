/*
 * Builds trees from lists of paths and draws them as indented lines of text, so that each case
 * compares a readable outline. The cases cover folding, order, names that plain objects already
 * have, and a file and a directory of one name.
 */
import { expect, test } from "vitest";
import { filePath } from "../file-diff";
import { buildChangedFileTree, type ChangedFileTreeNode } from "./changed-file-tree";

/**
 * The whole path after the equals sign shows that a node carries the right file, not just the
 * right name.
 */
const drawn = (nodes: ChangedFileTreeNode[], indent = ""): string[] =>
  nodes.flatMap((node) =>
    node.kind === "file"
      ? [`${indent}${node.name} = ${filePath(node.file)}`]
      : [`${indent}${node.label}/`, ...drawn(node.children, `${indent}  `)],
  );

test.each([
  [
    "folds directories that hold nothing but another one",
    ["src/app/main.rs", "src/app/util.rs", "README.md"],
    ["src/app/", "  main.rs = src/app/main.rs", "  util.rs = src/app/util.rs", "README.md = README.md"],
  ],
  [
    "keeps the order of the changes, and directories beside files",
    ["z.txt", "docs/x.md", "docs/y/z.md"],
    ["z.txt = z.txt", "docs/", "  x.md = docs/x.md", "  y/", "    z.md = docs/y/z.md"],
  ],
  [
    "takes names that every object has for what they are",
    ["__proto__/toString", "constructor"],
    ["__proto__/", "  toString = __proto__/toString", "constructor = constructor"],
  ],
  [
    "shows a file beside the directory that took its place",
    ["lib", "lib/index.ts"],
    ["lib = lib", "lib/", "  index.ts = lib/index.ts"],
  ],
])("the tree of changed files %s", (_, paths, tree) => {
  // With one path on both sides, it doesn't matter which of the two filePath reads.
  expect(drawn(buildChangedFileTree(paths.map((path) => ({ before: { path }, after: { path } }))))).toEqual(
    tree,
  );
});
