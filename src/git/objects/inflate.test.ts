import { randomBytes } from "node:crypto";
import { constants, deflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { adler32, inflateZlibAt, zlibWrap } from "./zlib-streams";

const words = Array.from({ length: 6000 }, (_, i) => `${(i * 2654435761) % 9973} hedge`).join("\n");
const samples: [string, Buffer][] = [
  ["nothing", Buffer.alloc(0)],
  ["one byte", Buffer.from("a")],
  ["a long run", Buffer.alloc(100_000, 7)],
  ["text", Buffer.from(words)],
  ["noise", randomBytes(70_000)],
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
  (_, data) => {
    const { Z_FIXED, Z_HUFFMAN_ONLY, Z_DEFAULT_STRATEGY } = constants;
    for (const strategy of [Z_DEFAULT_STRATEGY, Z_FIXED, Z_HUFFMAN_ONLY]) {
      for (const level of [0, 1, 9]) {
        const first = deflateSync(data, { level, strategy });
        const both = Buffer.concat([Buffer.from("head"), first, deflateSync("next")]);
        const { data: inflated, end } = inflateZlibAt(both, 4, data.length);
        expect(Buffer.compare(inflated, data)).toBe(0);
        expect(end).toBe(4 + first.length);
        expect(Buffer.from(inflateZlibAt(both, end, 4).data).toString()).toBe("next");
      }
    }
  },
);

test("never gives more or less than was declared, nor runs past the end", () => {
  const stream = deflateSync(words);
  expect(() => inflateZlibAt(stream, 0, words.length - 1)).toThrow("decompress too much data");
  expect(() => inflateZlibAt(stream, 0, words.length + 1)).toThrow("shorter than declared");
  for (const kept of [0, 1, 2, 9, stream.length >> 1, stream.length - 5, stream.length - 1]) {
    expect(() => inflateZlibAt(stream.subarray(0, kept), 0, words.length), `${kept} bytes`).toThrow();
  }
});

test("survives any damage without reaching outside its buffers", () => {
  const intact = deflateSync(words.slice(0, 3000));
  let refused = 0;
  for (let i = 2; i < intact.length - 4; i++) {
    const damaged = Buffer.from(intact);
    damaged[i] = (damaged[i] ?? 0) ^ (1 << (i % 8));
    try {
      expect(inflateZlibAt(damaged, 0, 3000).data.length).toBe(3000);
    } catch (error) {
      expect(error).toMatchObject({ name: "GitDataError" });
      refused++;
    }
  }
  expect(refused).toBeGreaterThan(0);
});

test("wraps data so that any zlib reader takes it", async () => {
  for (const [, data] of samples) {
    const stream = await zlibWrap(data);
    expect([...stream.subarray(0, 2)]).toEqual([0x78, 0x01]);
    expect(Buffer.compare(inflateZlibAt(stream, 0, data.length).data, data)).toBe(0);
    expect(Buffer.from(stream).readUInt32BE(stream.length - 4)).toBe(adler32(data));
    expect(deflateSync(data).readUInt32BE(deflateSync(data).length - 4)).toBe(adler32(data));
  }
});
