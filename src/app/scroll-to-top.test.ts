/*
 * Checks which pairs of paths share a scroll key: siblings in one folder do, but a folder and its
 * child, or two branches, do not.
 */
import { expect, test } from "vitest";
import { scrollKeyForPath } from "./scroll-to-top";

test.each([
  ["/o/r/tree/main/src/a", "/o/r/tree/main/src/b", true],
  ["/o/r/tree/main/src", "/o/r/tree/main/src/a", false],
  ["/o/r/tree/main", "/o/r/tree/dev", false],
  ["/o/r/tree/main/tree/a", "/o/r/tree/main/tree/b", true],
  ["/o/r/issues", "/o/r/prs", false],
])("%s and %s are one place: %s", (from, to, same) => {
  expect(scrollKeyForPath(from) === scrollKeyForPath(to)).toBe(same);
});
