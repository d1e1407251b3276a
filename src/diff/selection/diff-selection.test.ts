/*
 * Checks that the line keys of a selection, the address made from them and the way back agree on
 * one small diff. Each table row goes from two ends to the selected keys, then to a hash, and from
 * the parsed hash to the same keys. Arrow key steps and addresses written with one side follow, on
 * the same line order.
 */
import { expect, test } from "vitest";
import { parseDiffLineAnchor } from "@/ui/source-text/line-anchors";
import {
  type DiffLineKey,
  linkedSelection,
  nextDiffLineKey,
  selectedDiffLineKeys,
  selectionHash,
} from "./diff-selection";

/** Three lines went away and two came, so that old and new numbers overlap. */
const lineOrder: DiffLineKey[] = [
  "normal:1",
  "del:2",
  "del:3",
  "del:4",
  "add:2",
  "add:3",
  "normal:4",
  "normal:5",
];

// The hash column leaves out the file's prefix. From add:3 up to normal:1 the slice also covers
// del:2 to del:4, which are filtered out because the anchor is an added line.
test.each<[anchor: DiffLineKey, head: DiffLineKey, selected: DiffLineKey[], hash: string]>([
  ["add:2", "add:2", ["add:2"], "L2"],
  ["add:3", "normal:1", ["normal:1", "add:2", "add:3"], "L1-L3"],
  ["normal:1", "normal:4", ["normal:1", "add:2", "add:3", "normal:4"], "L1-L4"],
  ["del:3", "del:4", ["del:3", "del:4"], "DL3-DL4"],
  // The old text had a line 4 and a line 5 as well: the link must not lead there.
  ["del:3", "normal:4", ["del:3", "del:4", "normal:4"], "DL3-L4"],
  ["del:2", "normal:1", ["normal:1", "del:2"], "L1-DL2"],
])(
  "a selection from %s to %s holds one text's lines, and its link leads back to them",
  (anchor, head, ...expected) => {
    const [keys, lines] = expected;
    const selected = selectedDiffLineKeys(anchor, head, lineOrder);
    expect([...selected]).toEqual(keys);

    const hash = selectionHash("diff-src_a_txt", selected);
    expect(hash).toBe(`#diff-src_a_txt_${lines}`);
    const linked = parseDiffLineAnchor(hash);
    // For L1-DL2 the ends come back swapped, del:2 as anchor, since normal:1 as anchor would drop
    // the deleted line.
    const ends = linked && linkedSelection(linked, lineOrder);
    expect([...selectedDiffLineKeys(ends?.anchor, ends?.head, lineOrder)]).toEqual(keys);
  },
);

test("arrow keys reach every line, but a selection grows within one text", () => {
  expect(nextDiffLineKey("normal:1", 1, lineOrder)).toBe("del:2");
  expect(nextDiffLineKey("normal:1", 1, lineOrder, "normal:1")).toBe("add:2");
  // Going up from normal:4 passes add:3 and add:2, as the selection began on a deleted line.
  expect(nextDiffLineKey("normal:4", -1, lineOrder, "del:3")).toBe("del:4");
  expect(nextDiffLineKey("normal:1", -1, lineOrder, "normal:1")).toBeUndefined();
});

test("links that others made name all lines of a selection by one side", () => {
  const linked = parseDiffLineAnchor("#diff-a_DL4-DL5");
  // There is no del:5 in the order, so the end falls to normal:5.
  expect(linked && linkedSelection(linked, lineOrder)).toEqual({ anchor: "del:4", head: "normal:5" });
  const gone = parseDiffLineAnchor("#diff-a_L90");
  expect(gone && linkedSelection(gone, lineOrder)).toBeUndefined();
  expect(selectedDiffLineKeys("add:90", undefined, lineOrder).size).toBe(0);
});
