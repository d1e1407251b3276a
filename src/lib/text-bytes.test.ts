/*
 * Stores texts in several encodings and checks that decodeFile gives the same letters back.
 */
import { expect, test } from "vitest";
import { decodeFile } from "./text-bytes";

test("each line of a file shows its letters, whichever way they are stored", () => {
  const lines = ["\ufeffGrüße", "naïve", "a real \ufffd", "", "冬"];
  const isWestern = (line: string) => line === "naïve";
  const bytes = lines.flatMap((line) => [
    ...Buffer.from(line, isWestern(line) ? "latin1" : "utf8"),
    ...Buffer.from("\n"),
  ]);
  // The decoder drops the leading mark, hence slice(1). The real U+FFFD is valid UTF-8 and must
  // survive the line-by-line repair.
  expect(decodeFile(Uint8Array.from(bytes))).toBe(`${lines.join("\n").slice(1)}\n`);
});

test("a README that was written by a Windows shell can be read", () => {
  const bytes = Buffer.from("\ufeff# Hedge ü\r\n", "utf16le");
  expect(decodeFile(bytes)).toBe("# Hedge ü\r\n");
  // swap16 turns the bytes round in place, the mark included.
  expect(decodeFile(bytes.swap16())).toBe("# Hedge ü\r\n");
});
