import { expect, it } from "vitest";
import { reorderedPins } from "./pinned-repository-actions";

it.each([
  ["the new order", ["c", "a", "b"], ["a", "b", "c"], ["a", "b", "c"], ["c", "a", "b"]],
  ["what was pinned meanwhile", ["b", "a"], ["a", "b"], ["a", "b", "new"], ["b", "a", "new"]],
  ["nothing that was unpinned meanwhile", ["b", "a"], ["a", "b"], ["b"], ["b"]],
])("keeps %s", (_, ordered, seen, current, expected) => {
  expect(reorderedPins(ordered, seen, current)).toEqual(expected);
});
