/*
 * Checks the pack reader and writer against git itself and against packs built by hand. A bare
 * repository, filled once before the tests, yields packs with long delta chains. What the reader
 * finds in them is compared with git's own list of ids, types and sizes, and what the writer makes
 * is indexed and checked by git. The later tests put tiny packs together byte by byte, with false
 * sizes, counts or links, and expect the reader to refuse them with a fitting message.
 */
import { createHash } from "node:crypto";
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { deflateSync } from "node:zlib";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { git } from "../../../world/git";
import { parsePackfile, toPackableObject } from "./packfile-reader";
import { writePackfile, writePackObjectHeader } from "./packfile-writer";

let folder: string;
const listed = (text: string) => text.split("\n").sort();

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "packs-"));
  await git(folder, ["init", "-q", "--bare", "--initial-branch=main"]);
  // Each commit changes one more line of a file, so git stores its versions as a chain of deltas.
  const line = (i: number, changed: boolean) => `${changed ? "new" : "old"} line ${i} ${(i * 7919) % 1009}`;
  const commits = Array.from({ length: 120 }, (_, i) => {
    // The first i * 3 lines are new: none in the first commit, 357 of 400 in the last. So no two
    // versions are equal, and there are enough of them for a chain of 50 deltas.
    const text = Array.from({ length: 400 }, (_, k) => line(k, k < i * 3)).join("\n");
    const person = `Ada <ada@example.org> ${1_700_000_000 + i} +0000`;
    // fast-import reads exactly as many bytes as `data` announces: i % 10 keeps the message at one
    // digit, and the text is ASCII, so its length is also its count of bytes.
    return (
      `commit refs/heads/main\nauthor ${person}\ncommitter ${person}\ndata 1\n${i % 10}\n` +
      `M 100644 inline folder/file.txt\ndata ${text.length}\n${text}\n`
    );
  });
  await git(folder, ["fast-import", "--quiet"], { input: commits.join("") });
  // An annotated tag is an object of its own, so the packs hold all four types.
  await git(folder, ["tag", "-a", "v1", "-m", "First", "main"]);
});

afterAll(() => rm(folder, { recursive: true }));

async function packAll(...options: string[]): Promise<Uint8Array<ArrayBuffer>> {
  const objects = await git(folder, ["rev-list", "--all", "--objects", "--no-object-names"]);
  // git prints the hash that becomes part of the file's name. The pack lands in the folder itself,
  // where packNames looks for it.
  const name = await git(folder, ["pack-objects", "-q", "--depth=50", "--window=60", ...options, "made"], {
    input: `${objects}\n`,
  });
  return new Uint8Array(await readFile(join(folder, `made-${name}.pack`)));
}

// With the first option, deltas name their bases by distance; without it, by id. The second row
// only repeats a flag that is passed anyway, so that both ways of finding a base are read.
test.each([["--delta-base-offset"], ["--no-reuse-delta"]])(
  "reads what git packed with %s, deltas on deltas included",
  async (option) => {
    const pack = await packAll(option, "--no-reuse-delta");
    const chains = await git(folder, ["verify-pack", "-s", ...(await packNames())]);
    // Without this, the test could pass on a pack that has no deep chains.
    expect(chains).toContain("chain length = 50");

    const { objects, count, version } = await parsePackfile(pack);
    const expected = await git(folder, ["cat-file", "--batch-all-objects", "--batch-check"]);
    const read = [...objects.values()].map((object) => {
      const packable = toPackableObject(object);
      // git lists unfolded sizes, so the data is measured: for a delta, `size` is the length of
      // the delta.
      return `${object.hash} ${packable?.type} ${object.data.length}`;
    });
    expect(read.sort()).toEqual(listed(expected));
    // The map holds one object per id, so an equal count also shows that none was lost or read
    // twice.
    expect([version, count]).toEqual([2, read.length]);
  },
);

async function packNames(): Promise<string[]> {
  const { readdir } = await import("node:fs/promises");
  return (await readdir(folder)).filter((name) => name.endsWith(".pack")).map((name) => join(folder, name));
}

test("writes packs that git takes as its own", async () => {
  const { objects } = await parsePackfile(await packAll("--delta-base-offset"));
  // This drops objects without a known type; a lost one would show in the comparison of both
  // stores below.
  const packable = [...objects.values()].flatMap((object) => toPackableObject(object) ?? []);
  const target = join(folder, "target");
  await git(folder, ["init", "-q", "--bare", target]);
  const file = join(folder, "written.pack");
  await writeFile(file, await writePackfile(packable));
  await git(target, ["index-pack", "--strict", "--stdin"], { input: await readFile(file) });
  // With a branch in place, fsck can follow the history from its tip down to the files.
  await git(target, ["update-ref", "refs/heads/main", await git(folder, ["rev-parse", "main"])]);
  await git(target, ["fsck", "--strict", "--full"]);
  expect(listed(await git(target, ["cat-file", "--batch-all-objects", "--batch-check"]))).toEqual(
    listed(await git(folder, ["cat-file", "--batch-all-objects", "--batch-check"])),
  );
});

test("reads and writes a pack of nothing", async () => {
  const empty = await writePackfile([]);
  // "PACK", version 2 and a count of 0. With the 20 bytes of checksum that makes 32, the shortest
  // pack the reader accepts.
  expect(Buffer.from(empty).toString("hex", 0, 12)).toBe("5041434b0000000200000000");
  expect((await parsePackfile(empty)).objects.size).toBe(0);
});

describe("a pack that lies", () => {
  const BLOB = 3;
  const OFFSET_DELTA = 6;
  const REFERENCE_DELTA = 7;
  const base = Buffer.from("0123456789");
  // Packs store numbers with the highest byte first. On a little-endian machine 3 lies in memory
  // as 03 00 00 00, and reversing gives 00 00 00 03.
  const word32 = (value: number) => Buffer.from(Uint32Array.of(value).buffer).reverse();
  // The declared size is independent of the data, so that it can be false. A delta's link to its
  // base goes between header and stream, uncompressed.
  const object = (type: number, size: number, data: Buffer, link = Buffer.alloc(0)) =>
    Buffer.concat([writePackObjectHeader(type, size), link, deflateSync(data)]);
  const pack = (...objects: Buffer[]) => packOf(objects.length, 2, ...objects);
  // The checksum fits whatever the body says, so a false count or version has to be noticed for
  // itself.
  function packOf(count: number, version: number, ...objects: Buffer[]): Buffer {
    const body = Buffer.concat([Buffer.from("PACK"), word32(version), word32(count), ...objects]);
    return Buffer.concat([body, createHash("sha1").update(body).digest()]);
  }
  // Its length serves as a delta's distance in a single byte, which works only below 128.
  const firstObject = object(BLOB, base.length, base);
  /** A delta against the first object, which begins right before it. */
  const delta = (...bytes: number[]) =>
    object(OFFSET_DELTA, bytes.length, Buffer.from(bytes), Buffer.from([firstObject.length]));
  // The base has 10 bytes, the result 4. Command 0x91 copies from the base, with one byte for the
  // start and one for the size: 4 bytes from position 2, "2345".
  const good = pack(firstObject, delta(10, 4, 0x91, 2, 4));
  const changed = (at: number, value: number) => {
    const copy = Buffer.from(good);
    copy[at < 0 ? good.length + at : at] = value;
    return copy;
  };

  test("is told from one that is only small", async () => {
    // Shows that the helpers build packs the reader accepts, so the refusals below come from what
    // each row changes.
    const { objects } = await parsePackfile(new Uint8Array(good));
    expect([...objects.values()].map(({ data }) => Buffer.from(data).toString())).toEqual([
      "0123456789",
      "2345",
    ]);
  });

  // Some numbers, traced: the link 0x80 0x7f means a distance of (0 + 1) * 128 + 127 = 255, which
  // is before the pack's start. Copying 4 bytes from position 8 would end at 12 in a base of 10.
  // In the last row, five times 0xff and 0x3f declare 2 ** 41 - 1 bytes, which must be refused
  // before memory is reserved for them.
  test.each<[string, Buffer, string]>([
    ["is no pack", Buffer.from("<html>not found</html>"), "invalid packfile header: <htm"],
    ["is empty", Buffer.alloc(0), "invalid packfile header: "],
    ["has another version", packOf(0, 3), "unsupported packfile version: 3"],
    ["is cut within an object", good.subarray(0, 40), "cut short"],
    ["is cut before its checksum", good.subarray(0, -20), "cut short"],
    ["has a wrong checksum", changed(-1, (good.at(-1) ?? 0) ^ 1), "checksum does not match"],
    ["counts more objects than it has", packOf(3, 2, firstObject, firstObject), "cut short"],
    ["counts fewer objects than it has", packOf(1, 2, firstObject, firstObject), "more than its objects"],
    ["has an unknown type", pack(object(5, 10, base)), "unknown object type: 5"],
    ["declares too small a size", pack(object(BLOB, 9, base)), "longer than declared"],
    ["declares too large a size", pack(object(BLOB, 11, base)), "shorter than declared"],
    ["declares a size beyond all memory", pack(object(BLOB, 2 ** 45, base)), "cut short"],
    [
      "names a base by an unknown id",
      pack(object(REFERENCE_DELTA, 2, base.subarray(0, 2), Buffer.alloc(20, 1))),
      `base object not found with name ${"01".repeat(20)}`,
    ],
    [
      "names a base before its start",
      pack(firstObject, object(OFFSET_DELTA, 2, base.subarray(0, 2), Buffer.from([0x80, 0x7f]))),
      "base object not found at offset -",
    ],
    [
      "copies from beyond the base",
      pack(firstObject, delta(10, 4, 0x91, 8, 4)),
      "delta reaches beyond its base",
    ],
    ["is meant for another base", pack(firstObject, delta(11, 4, 0x91, 2, 4)), "delta does not fit its base"],
    ["makes more than it declared", pack(firstObject, delta(10, 3, 0x91, 2, 4)), "more than it declared"],
    ["makes less than it declared", pack(firstObject, delta(10, 5, 0x91, 2, 4)), "less than it declared"],
    ["inserts what is not there", pack(firstObject, delta(10, 9, 9, 1)), "delta reaches beyond its base"],
    ["uses the forbidden command", pack(firstObject, delta(10, 4, 0)), "invalid delta command"],
    [
      "unfolds into terabytes",
      pack(firstObject, delta(10, 0xff, 0xff, 0xff, 0xff, 0xff, 0x3f, 0x90, 1)),
      "too much data",
    ],
  ])("is refused when it %s", async (_, bytes, message) => {
    // A string given to toThrow need only occur in the message, so the rows can name just a part
    // of it.
    await expect(parsePackfile(new Uint8Array(bytes))).rejects.toThrow(message);
  });
});

test("object headers carry sizes of any length", () => {
  const hex = (size: number) => Buffer.from(writePackObjectHeader(3, size)).toString("hex");
  // 15 is the largest size that fits into the first byte, 2 ** 11 the first that needs a third,
  // and 2 ** 35 would become 0 in 32-bit arithmetic.
  expect([15, 16, 2 ** 11, 2 ** 35].map(hex)).toEqual(["3f", "b001", "b08001", "b08080808008"]);
});
