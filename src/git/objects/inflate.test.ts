/*
 * Checks the inflater against Node's zlib in both directions: on content, on the offset where a
 * stream ends, and on how it refuses streams that are cut, damaged or of another size than
 * declared. The samples serve the first test and the last.
 */
import { randomBytes } from "node:crypto";
import { constants, deflateSync, inflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { joinBytes } from "@/lib/byte-streams";
import { workInSlices } from "@/lib/hand-back-thread";
import { inflateZlibAt, zlibWrap } from "./zlib-streams";

const inflate = (...place: Parameters<typeof inflateZlibAt>) => workInSlices(inflateZlibAt(...place));

const words = Array.from({ length: 6000 }, (_, i) => `${(i * 2654435761) % 9973} hedge`).join("\n");
/**
 * 70,000 bytes of noise exceed the 65,535 that a stored block can hold, and 900,000 bytes make the
 * inflater pause and resume.
 */
const samples: [string, Buffer][] = [
  ["nothing", Buffer.alloc(0)],
  ["one byte", Buffer.from("a")],
  ["a long run", Buffer.alloc(100_000, 7)],
  ["text", Buffer.from(words)],
  ["noise", randomBytes(70_000)],
  ["more than one step", Buffer.concat([Buffer.alloc(600_000, "hedge"), randomBytes(300_000)])],
  ["noise and text", Buffer.concat([randomBytes(9000), Buffer.from(words), randomBytes(9000)])],
  // Rare symbols get codes of up to 15 bits.
  [
    "very uneven",
    Buffer.from(
      Array.from({ length: 24 }, (_, i) => "abcdefghijklmnopqrstuvwxyz"[i]?.repeat(1 << (i % 17)) ?? "").join(
        "",
      ),
    ),
  ],
];

test.each(samples)(
  "inflates %s, however it was compressed, and finds the next stream behind it",
  async (_, data) => {
    const { Z_FIXED, Z_HUFFMAN_ONLY, Z_DEFAULT_STRATEGY } = constants;
    for (const strategy of [Z_DEFAULT_STRATEGY, Z_FIXED, Z_HUFFMAN_ONLY]) {
      // Level 0 gives stored blocks; the strategies bring fixed codes and codes without repeats.
      for (const level of [0, 1, 9]) {
        const first = deflateSync(data, { level, strategy });
        // Leading bytes and a second stream show that offsets count from the start of the input.
        const both = Buffer.concat([Buffer.from("head"), first, deflateSync("next")]);
        const { data: inflated, end } = await inflate(both, 4, data.length);
        expect(Buffer.compare(inflated, data)).toBe(0);
        expect(end).toBe(4 + first.length);
        expect(Buffer.from((await inflate(both, end, 4)).data).toString()).toBe("next");
      }
    }
  },
);

test("never gives more or less than was declared, nor runs past the end", async () => {
  const stream = deflateSync(words);
  await expect(inflate(stream, 0, words.length - 1)).rejects.toThrow("longer than declared");
  await expect(inflate(stream, 0, words.length + 1)).rejects.toThrow("shorter than declared");
  // The cuts fall into the header, the data and the four bytes of checksum.
  for (const kept of [0, 1, 2, 9, stream.length >> 1, stream.length - 5, stream.length - 1]) {
    await expect(inflate(stream.subarray(0, kept), 0, words.length), `${kept} bytes`).rejects.toThrow();
  }
});

test("survives any damage without reaching outside its buffers", async () => {
  const intact = deflateSync(words.slice(0, 3000));
  let refused = 0;
  // Spares the two header bytes and the checksum, so each flipped bit hits compressed data.
  for (let i = 2; i < intact.length - 4; i++) {
    const damaged = Buffer.from(intact);
    damaged[i] = (damaged[i] ?? 0) ^ (1 << (i % 8));
    try {
      expect((await inflate(damaged, 0, 3000)).data.length).toBe(3000);
    } catch (error) {
      // A wrong length also ends up here, and fails because its error has another name.
      expect(error).toMatchObject({ name: "GitDataError" });
      refused++;
    }
  }
  expect(refused).toBeGreaterThan(0);
});

test("wraps data so that any zlib reader takes it", async () => {
  for (const [, data] of samples) {
    const stream = joinBytes(await zlibWrap(data));
    expect(Buffer.compare((await inflate(stream, 0, data.length)).data, data)).toBe(0);
    // Node also verifies the checksum.
    expect(Buffer.compare(inflateSync(stream), data)).toBe(0);
  }
});
