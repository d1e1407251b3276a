/*
 * Checks diffLines on short texts, each resulting line written as its sign and text; a line feed
 * at the end adds no line.
 */
import { expect, it } from "vitest";
import { diffLines } from "./line-diff";

const SIGNS = { added: "+", removed: "-", none: " " };

it.each([
  ["a\nb\nc", "a\nx\ny\nc\n", " a|-b|+x|+y| c"],
  ["", "a\n\nb", "+a|+|+b"],
  ["a\n", "", "-a"],
  ["same\n", "same\n", " same"],
])("%j became %j", (before, after, lines) => {
  expect(
    diffLines(before, after)
      .map(({ change, text }) => SIGNS[change] + text)
      .join("|"),
  ).toBe(lines);
});
