import { expect, it } from "vitest";
import { formatByteSize, formatCount } from "./number-text";

it.each([
  [1023, "1023 B"],
  [1024, "1.0 KB"],
  [1536, "1.5 KB"],
  [10 * 1024, "10 KB"],
  [2 ** 50, "1024 TB"],
])("writes %s bytes as %s", (bytes, text) => {
  expect(formatByteSize(bytes)).toBe(text);
});

it("sets thousands apart", () => {
  expect([0, 999, 1000, 21_000_000].map(formatCount)).toEqual(["0", "999", "1,000", "21,000,000"]);
});
