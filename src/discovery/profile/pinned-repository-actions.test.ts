/*
 * Checks how reorderedPins merges a chosen order with the list as it was seen and as it is now.
 */
import { expect, it } from "vitest";
import { repoCoordinate } from "@/events/coordinates";
import { reorderedPins } from "./pinned-repository-actions";

it.each([
  ["the new order", ["c", "a", "b"], ["a", "b", "c"], ["a", "b", "c"], ["c", "a", "b"]],
  ["what was pinned meanwhile", ["b", "a"], ["a", "b"], ["a", "b", "new"], ["b", "a", "new"]],
  ["nothing that was unpinned meanwhile", ["b", "a"], ["a", "b"], ["b"], ["b"]],
])("keeps %s", (_, ordered, seen, current, expected) => {
  // The expected names come first, which leaves the others in the order of the function's
  // arguments.
  const [pins, ...lists] = [expected, ordered, seen, current].map((names) =>
    names.map((name) => repoCoordinate("a".repeat(64), name)),
  );
  expect(reorderedPins(lists[0] ?? [], lists[1] ?? [], lists[2] ?? [])).toEqual(pins);
});
