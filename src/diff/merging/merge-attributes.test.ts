/*
 * Checks findWholeFiles against git itself. The same attribute files go into a scratch repository,
 * where git check-attr judges the paths, and into a tree for findWholeFiles. Both must name the
 * same paths, in the order of the list.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { git } from "../../../world/git";
import { FileContents } from "./file-contents";
import { findWholeFiles } from "./merge-attributes";
import { testBlobs, testTree } from "./test-merges";

/**
 * A later line overrules an earlier one, and a nearer file overrules both: keep.lock is unset by
 * *.lock but set again further down, and vendor/x/a.js is binary by the root file but set by the
 * one in vendor.
 */
const attributes = {
  ".gitattributes": `# none of these
*.lock -merge
*.min.js binary
/root.txt merge=binary
docs/*.txt -merge
docs/**/deep.md -merge
vendor/** binary
**/generated/* -merge
*.po merge=union
keep.lock merge
odd[0-9]?.x -merge
odd[!a-c].y -merge
"with space.txt" -merge
a+b.c -merge text
dir/ -merge
*.svg -merge
[attr]mine -merge
plain
\\*star -merge`,
  "vendor/.gitattributes": "*.js merge\n*.svg !merge\n",
};
const paths = [
  ...["a.lock", "x/b.lock", "keep.lock", "x/keep.lock", "a.min.js", "min.js", "root.txt", "x/root.txt"],
  ...[
    "docs/a.txt",
    "docs/x/a.txt",
    "x/docs/a.txt",
    "docs/deep.md",
    "docs/x/y/deep.md",
    "vendor/a.c",
    "vendor/x/a.js",
  ],
  ...[
    "generated/a",
    "x/y/generated/b",
    "x/generated/b/c",
    "a.po",
    "odd12.x",
    "odd1.x",
    "odd1/.x",
    "oddd.y",
    "odda.y",
  ],
  ...["with space.txt", "a+b.c", "aab.c", "dir/a", "a.svg", "vendor/a.svg", "plain", "*star", "astar"],
];

test("files are kept whole where git keeps them whole", async () => {
  const folder = await mkdtemp(join(tmpdir(), "attributes-"));
  await git(folder, ["init", "-q"]);
  for (const [path, text] of Object.entries(attributes)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), text);
  }
  const told = (await git(folder, ["check-attr", "-z", "merge", "--", ...paths])).split("\0");
  // With -z, git answers three fields for each path: its name, the attribute and the value. So the
  // value for paths[2] is at 2 * 3 + 2 = 8. The macro binary unsets merge, while merge=binary is
  // told as "binary".
  const expected = paths.filter((_, i) => ["unset", "binary"].includes(told[i * 3 + 2] ?? ""));
  await rm(folder, { recursive: true });

  const contents = new FileContents(testBlobs, new AbortController().signal);
  const whole = await findWholeFiles(await testTree(new Map(Object.entries(attributes))), paths, contents);
  expect([...whole]).toEqual(expected);
  expect(expected.length).toBeGreaterThan(10);
});
