/*
 * Holds the encoders and parsers of blobs, trees and commits against a real git. Where git takes
 * part, objects made here travel through the pack writer into a bare temporary repository, or git
 * stores bytes built by hand, and then ids, listings and logs from both sides must agree. That one
 * repository serves the whole run, so what a test stores stays there for the later ones. The
 * remaining tests work in memory, on refused input, odd identities and the depth to which trees
 * are built.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { workInSlices } from "@/lib/hand-back-thread";
import { git } from "../../../world/git";
import {
  encodeCommitObject,
  formatGitIdentity,
  makeCommitObject,
  parseCommitObject,
  parseGitIdentity,
  readCommitParents,
} from "./commit-objects";
import { gitObjectId, makeBlobObject, type PackableObject } from "./git-objects";
import { writePackfile } from "./packfile-writer";
import {
  encodeTreeEntries,
  type FullTree,
  findTreeEntryByPath,
  makeTreeObject,
  materializeFullTrees,
  materializeTree,
  parseTreeEntries,
} from "./tree-objects";

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "objects-"));
  await git(folder, ["init", "-q", "--bare", "--initial-branch=main"]);
});
afterAll(() => rm(folder, { recursive: true }));

const ada = { name: "Ada Hedge", email: "ada@example.org", timestamp: 1_700_000_000, timezone: "+0200" };
const bytes = (text: string) => new TextEncoder().encode(text);

/** Hands objects to git, which refuses any that break its rules. */
async function store(...objects: PackableObject[]): Promise<void> {
  // With `--strict`, git also refuses links to objects it doesn't have. Whatever a tree or commit
  // points to must therefore be in the same call or have been stored before.
  await git(folder, ["index-pack", "--strict", "--stdin"], {
    input: Buffer.from(await writePackfile(objects)),
  });
}

test("what is written here is what git would have written", async () => {
  const blob = await makeBlobObject(bytes("# Garden\n"));
  // Without `-w`, git only computes the id. The blob enters the repository with the pack below.
  expect(blob.hash).toBe(await git(folder, ["hash-object", "--stdin"], { input: "# Garden\n" }));

  // Git orders names by their bytes, directories as if a slash followed.
  const names = ["a", "a.txt", "a0", "\u{1F333}.txt", "ｗｉｄｅ.txt", "Z"];
  const folderTree = await makeTreeObject([{ mode: "100644", name: "x", hash: blob.hash }]);
  const tree = await makeTreeObject(
    names.map((name) =>
      name === "a"
        ? { mode: "40000", name, hash: folderTree.hash }
        : { mode: "100644", name, hash: blob.hash },
    ),
  );
  // The line break in the committer's name would begin a `parent` header, the angle brackets would
  // confuse the email, and the zero byte doesn't belong in a message. The encoder has to drop them
  // all.
  const commit = await makeCommitObject({
    treeHash: tree.hash,
    parentHashes: [],
    author: ada,
    committer: { ...ada, name: "Eve <eve@example.org>\nparent 0" },
    message: "Plant a\0 hedge",
  });
  await store(blob, folderTree, tree, commit);
  await git(folder, ["update-ref", "refs/heads/main", commit.hash]);
  await git(folder, ["fsck", "--strict", "--full"]);
  // `a` is a directory and sorts as `a/`: the slash (2F) comes after the dot (2E) and before the
  // zero (30). The wide letters begin with the byte EF and the tree with F0, while a comparison of
  // UTF-16 units would put the tree first, as its surrogate D83C is below FF57. `-z` keeps git
  // from quoting such names.
  expect((await git(folder, ["ls-tree", "-z", "--name-only", "main"])).split("\0").filter(Boolean)).toEqual([
    "Z",
    "a.txt",
    "a",
    "a0",
    "ｗｉｄｅ.txt",
    "\u{1F333}.txt",
  ]);
  const shown = await git(folder, ["show", "-s", "--format=%an|%ae|%ad|%cn|%B", "--date=raw", "main"]);
  expect(shown).toBe("Ada Hedge|ada@example.org|1700000000 +0200|Eve eve@example.orgparent 0|Plant a hedge");
});

test("names that are no UTF-8 are written back byte for byte", async () => {
  // The blob has to be stored, as `mktree` refuses entries whose objects are missing.
  const id = await git(folder, ["hash-object", "-w", "--stdin"], { input: "x" });
  // ED B2 A9 would spell U+DCA9, the very character that stands for a stray byte A9, so a lax
  // decoder would mix up the two. The name with a byte order mark loses three bytes if the decoder
  // swallows the mark.
  const names = [
    Buffer.from("caf\xe9.txt", "latin1"),
    Buffer.from("\xe2\x82", "latin1"), // a character cut short
    Buffer.from("\xed\xb2\xa9", "latin1"), // a surrogate, which UTF-8 must not hold
    Buffer.from("\ufeffmark.txt"),
    Buffer.from("plain \u{1F333} tree"),
  ];
  const listing = names.map((name) =>
    Buffer.concat([Buffer.from(`100644 blob ${id}\t`), name, Buffer.of(0)]),
  );
  const treeId = await git(folder, ["mktree", "-z"], { input: Buffer.concat(listing) });
  const stored = names.map((name) => ({ mode: "100644", name: Buffer.from(name), hash: id }));
  // Plain byte order is enough here because no entry is a directory.
  stored.sort((a, b) => Buffer.compare(a.name, b.name));
  const data = Buffer.concat(
    stored.flatMap(({ name }) => [Buffer.from("100644 "), name, Buffer.of(0), Buffer.from(id, "hex")]),
  );
  // Equal ids prove that the bytes built by hand are those git stored, so the parser below starts
  // from git's own data.
  expect(await workInSlices(gitObjectId("tree", data))).toBe(treeId);

  const entries = parseTreeEntries(data);
  expect(entries.map(({ path }) => path)).toContain("plain \u{1F333} tree");
  // Two names that decode to the same text could not be told apart when written back.
  expect(new Set(entries.map(({ path }) => path)).size).toBe(names.length);
  const written = encodeTreeEntries(entries.map(({ path, mode, hash }) => ({ name: path, mode, hash })));
  expect(await workInSlices(gitObjectId("tree", written))).toBe(treeId);
});

test("no tree gets an entry that would break it", () => {
  // A zero byte ends the name within an entry, and a slash separates directories in a path, so
  // neither can be part of a name.
  for (const name of ["", "a/b", "a\0b"]) {
    expect(() => encodeTreeEntries([{ mode: "100644", name, hash: "0".repeat(40) }])).toThrow(
      "name of a tree",
    );
  }
});

test("a signed merge commit is read without its signature and rebuilt with it", async () => {
  // The signature holds an empty line and a line that starts with `parent`. A reader that
  // overlooks the continuation lines would end the headers too early or find a third parent.
  const fields = {
    treeHash: "1".repeat(40),
    parentHashes: ["2".repeat(40), "3".repeat(40)],
    author: ada,
    committer: { ...ada, timezone: "-0330" },
    message: "Merge\n\nBody\n",
    gpgSignature: "-----BEGIN PGP SIGNATURE-----\n\nparent of nothing\n-----END PGP SIGNATURE-----\n",
  };
  const data = encodeCommitObject(fields);
  // Every further line of the signature gets a space in front, even the empty ones. As the
  // signature ends with a line break, a lone space precedes the empty line that closes the
  // headers.
  expect(new TextDecoder().decode(data)).toContain(
    "\ngpgsig -----BEGIN PGP SIGNATURE-----\n \n parent of nothing\n -----END PGP SIGNATURE-----\n \n\nMerge\n",
  );
  expect(parseCommitObject(data, "4".repeat(40))).toEqual({
    hash: "4".repeat(40),
    tree: fields.treeHash,
    parents: fields.parentHashes,
    author: ada,
    committer: fields.committer,
    message: fields.message,
  });
  expect(readCommitParents(data)).toEqual(fields.parentHashes);
});

test("a commit has the files and parents that git reads, whatever headers follow", async () => {
  const [blob, other] = await Promise.all([makeBlobObject(bytes("1")), makeBlobObject(bytes("2"))]);
  const treeOf = ({ hash }: PackableObject) => makeTreeObject([{ mode: "100644", name: "x", hash }]);
  // Both trees are valid and differ only in the content of `x`, so a reader that follows the wrong
  // header gets a plausible but different tree.
  const [tree, harmless] = await Promise.all([treeOf(blob), treeOf(other)]);
  const fields = { treeHash: tree.hash, author: ada, committer: ada, message: "Grow\n" };
  const parent = await makeCommitObject({ ...fields, parentHashes: [] });
  await store(blob, other, tree, harmless, parent);
  const text = new TextDecoder().decode(encodeCommitObject({ ...fields, parentHashes: [parent.hash] }));
  const forged = `tree ${harmless.hash}\nparent ${harmless.hash}\nauthor Eve <e> 1 +0000\ncommitter Eve <e> 1 +0000`;
  // The first replacement hits only the first empty line, so the second set of headers lands
  // behind the real committer. The second one turns the real ids into capitals, which git reads as
  // well but prints in lower case; the parser must give them the same way.
  const input = text
    .replace("\n\n", `\n${forged}\n\n`)
    .replace(/^(?:tree|parent) .*/gm, (line) =>
      line.includes(harmless.hash) ? line : line.replace(/\S+$/, (id) => id.toUpperCase()),
    );
  // `--literally` makes git store the commit although its headers are malformed.
  const id = await git(folder, ["hash-object", "-t", "commit", "-w", "--literally", "--stdin"], { input });
  const read = parseCommitObject(bytes(input), id);
  expect(`${read.tree} ${read.parents}`).toBe(await git(folder, ["log", "-1", "--format=%T %P", id]));
  expect([read.author, read.committer]).toEqual([ada, ada]); // git itself shows both
  expect(readCommitParents(bytes(input))).toEqual(read.parents);
});

test.each([
  [
    "tree 1\nauthor A <a> 1 +0000\ncommitter A <a> 1 +0000",
    "Invalid commit format for id: no message separator found",
  ],
  ["author A <a> 1 +0000\ncommitter A <a> 1 +0000\n\n", "invalid commit format for id: missing tree"],
  ["tree 1\ncommitter A <a> 1 +0000\n\n", "invalid commit format for id: missing author"],
  ["tree 1\nauthor A <a> 1 +0000\n\n", "invalid commit format for id: missing committer"],
])("refuses the commit %j", (text, message) => {
  expect(() => parseCommitObject(bytes(text), "id")).toThrow(message);
});

test.each([
  ["latin1", "é", 0xe9],
  ["windows-1251", "й", 0xe9],
  ["unheard-of", "é", 0xe9],
  ["utf-16le", "é", 0xe9], // which can't be true
])("people can read the names and words of old commits in %s", (encoding, letter, byte) => {
  const text = `tree 1\nauthor Jos\0 <j> 1 +0000\ncommitter J <j> 1 +0000\nencoding ${encoding}\n\nCaf\0`;
  // The zero bytes in the text only mark places: each becomes the byte E9, which a string could
  // not carry through UTF-8 unchanged.
  const data = Buffer.from(text).map((value) => value || byte);
  const { author, message } = parseCommitObject(data, "id");
  expect([author.name, message]).toEqual([`Jos${letter}`, `Caf${letter}`]);
});

// A part that can't be read becomes empty or undefined instead of an error. The zone stays text,
// since as a number -0000 would lose its sign.
test.each([
  ["Ada Hedge <ada@example.org> 1700000000 +0200", ada],
  ["Ada", { name: "Ada", email: "", timestamp: undefined, timezone: "" }],
  ["Ada <a@b> yesterday", { name: "Ada", email: "a@b", timestamp: undefined, timezone: "" }],
  [" <> 5 -0000", { name: "", email: "", timestamp: 5, timezone: "-0000" }],
])("reads the identity %j", (text, identity) => {
  expect(parseGitIdentity(text)).toEqual(identity);
  // Only the complete identity is written back; the others have lost parts of their text or never
  // had them.
  if (identity === ada) expect(formatGitIdentity(ada)).toBe(text);
});

test("a tree has the files that git reads, whatever modes are stored", async () => {
  const file = await makeBlobObject(bytes("1"));
  const folderTree = await makeTreeObject([{ mode: "100755", name: "install.sh", hash: file.hash }]);
  await store(file, folderTree);
  const input = Buffer.concat(
    ["100664", "100777", "0100644", "120777", "40755", "0040000", "160755", "0"].map((mode) => {
      // Modes for directories, with or without leading zeros, must point to a tree, or git could
      // not list what is inside.
      const { hash } = /^0*40/.test(mode) ? folderTree : file;
      return Buffer.concat([Buffer.from(`${mode} as ${mode}\0`), Buffer.from(hash, "hex")]);
    }),
  );
  const id = await git(folder, ["hash-object", "-t", "tree", "-w", "--literally", "--stdin"], { input });
  const objects = new Map<string, { data: Uint8Array }>([
    [id, { data: input }],
    [folderTree.hash, folderTree],
  ]);
  // Lists files with their full paths and leaves out the directories themselves, as `ls-tree -r`
  // does.
  const list = ({ files, directories }: FullTree, prefix = ""): string[] => [
    ...files.map(({ mode, name }) => `${mode} ${prefix}${name}`),
    ...directories.flatMap(({ name, content }) => list(content, `${prefix}${name}/`)),
  ];
  const tree = (await materializeFullTrees([id], objects)).get(id);
  const ofGit = await git(folder, ["ls-tree", "-r", "--format=%(objectmode) %(path)", id]);
  // Both lists are sorted, as `list` puts files before directories and git keeps the stored order.
  expect(tree && list(tree).sort()).toEqual(ofGit.split("\n").sort());
});

describe("a tree with its subtrees", async () => {
  const file = { mode: "100644", name: "file", hash: "f".repeat(40) };
  // Within this block `folder` makes a directory entry and hides the path of the repository, which
  // isn't needed here.
  const folder = (name: string, { hash }: PackableObject) => ({ mode: "40000", name, hash });
  const inner = await makeTreeObject([file]);
  const outer = await makeTreeObject([folder("inner", inner)]);
  const root = await makeTreeObject([folder("outer", outer), file]);
  const byId = (...objects: PackableObject[]) => new Map(objects.map((object) => [object.hash, object]));
  const objects = byId(inner, outer, root);
  const fullTree = async (id: string, from: typeof objects) =>
    (await materializeFullTrees([id], from)).get(id) ?? { directories: [], files: [] };

  // Depth counts the levels below the root: with 1, the entries of `outer` are known but not those
  // of `inner`. So `outer/none` is surely absent, while at depth 0 the same path is merely unread.
  test("is built as deep as asked, and tells what it doesn't know from what isn't there", async () => {
    const one = await materializeTree(root.hash, objects, 1);
    for (const [tree, path, entry] of [
      [one, ["outer", "inner"], { path: "inner", hash: inner.hash, isDir: true }],
      [one, ["outer", "inner", "file"], "not-read"],
      [one, ["outer", "none", "file"], undefined],
      [await materializeTree(root.hash, objects, 0), ["outer", "none"], "not-read"],
      [await fullTree(root.hash, objects), ["outer", "inner", "file"], { hash: file.hash }],
      [one, ["file"], { path: "file", mode: "100644", isDir: false }],
      [one, ["file", "file"], undefined],
      [one, [], undefined],
    ] as const) {
      if (typeof entry === "object") expect(findTreeEntryByPath(tree, path)).toMatchObject(entry);
      else expect(findTreeEntryByPath(tree, path)).toBe(entry);
    }
  });

  // Depth 1 only names `inner` and never needs its content; depth 2 does.
  test("is refused when one of its directories is missing, within the asked depth", async () => {
    const holed = byId(outer, root);
    expect((await materializeTree(root.hash, holed, 1)).directories).toHaveLength(1);
    await expect(materializeTree(root.hash, holed, 2)).rejects.toThrow(`the tree ${inner.hash} is missing`);
    await expect(fullTree(root.hash, holed)).rejects.toThrow("is missing");
  });

  test("can't unfold a few small objects into billions", async () => {
    const bomb = new Map(objects);
    let top = inner;
    // Each level points three times to the one below, so 40 small trees describe 3^40 paths, about
    // 10^19. The calls can only finish if equal subtrees are built once and shared.
    for (let level = 0; level < 40; level++) {
      top = await makeTreeObject(["a", "b", "c"].map((name) => folder(name, top)));
      bomb.set(top.hash, top);
    }
    expect((await materializeTree(top.hash, bomb, 39)).directories).toHaveLength(3);
    expect((await fullTree(top.hash, bomb)).directories).toHaveLength(3);
  });
});
