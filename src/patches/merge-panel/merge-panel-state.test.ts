/*
 * Pins down which status and which controls the merge panel derives from its facts. Both functions
 * under test are pure, so the cases need no rendering and no mocks. The table covers the idle
 * panel by changing a few facts of one ready baseline; the last test covers the steps after a
 * merge was begun.
 */
import { expect, it } from "vitest";
import {
  type MergePanelFacts,
  mergePanelControls,
  mergePanelStatus,
  type PanelStep,
} from "./merge-panel-state";

/**
 * The baseline has no obstacle at all, so a row in the table names only what differs from it.
 * Changing a value here shifts the meaning of every row.
 */
const READY: MergePanelFacts = {
  step: "idle",
  mergeability: "ready",
  canPush: true,
  isBranchSafe: true,
  hasDetectedMerge: false,
  isScanning: false,
  hasOpenStackParent: false,
};

// Expected strings are the status, a colon and the controls joined by spaces. Their order is
// checked too, and “ready: ” with nothing after the space means that no control is offered.
it.each<[string, Partial<MergePanelFacts>, string]>([
  ["nothing stands in the way", {}, "ready: merge"],
  ["it is being worked out", { mergeability: "loading", isScanning: true }, "loading: checking scanning"],
  ["files conflict", { mergeability: "conflicts" }, "conflicts: recheck"],
  ["it could not be worked out", { mergeability: "error" }, "error: recheck"],
  ["patches fit the tip only", { mergeability: "ready-apply-only" }, "ready-apply-only: apply-to-tip"],
  ["the branch has it", { mergeability: "already-merged", isScanning: true }, "already-merged: scanning"],
  [
    "another one has to land first",
    { hasOpenStackParent: true },
    "waiting-for-stack-parent: merge-after-parent",
  ],
  ["that is not known yet", { hasOpenStackParent: undefined }, "ready: "],
  [
    "a conflict matters more than the stack",
    { hasOpenStackParent: true, mergeability: "conflicts" },
    "conflicts: recheck",
  ],
  ["the signed state of another branch is unknown", { isBranchSafe: false }, "ready: "],
  ["only git itself can merge it", { mergeability: "local-only" }, "local-only: merge-locally"],
  ["the client can't push to every server", { canPush: false }, "ready: merge-locally"],
  ["nor is it known what has to land first", { canPush: false, hasOpenStackParent: undefined }, "ready: "],
  ["nor has its parent landed", { canPush: false, hasOpenStackParent: true }, "waiting-for-stack-parent: "],
  [
    "somebody merged it elsewhere",
    { hasDetectedMerge: true, mergeability: "already-merged", isScanning: true },
    "detected-merged: mark-merged",
  ],
  ["a commit only says that it was merged", { hasDetectedMerge: true }, "detected-merged: mark-merged merge"],
  [
    "and its branch conflicts by now",
    { hasDetectedMerge: true, mergeability: "conflicts" },
    "detected-merged: recheck mark-merged",
  ],
])("offers what can be done when %s", (_, facts, expected) => {
  // The spread also copies keys whose value is undefined, which is how a row turns
  // hasOpenStackParent from false into unknown.
  const all = { ...READY, ...facts };
  expect(`${mergePanelStatus(all)}: ${mergePanelControls(all).join(" ")}`).toBe(expected);
});

it("offers no second operation once one was begun", () => {
  // Each step is tried with two opposite sets of facts, one ready and one with a conflict and a
  // detected merge. Equal results for both show that the step alone decides.
  const controls = (step: PanelStep) => [
    ...mergePanelControls({ ...READY, step }),
    ...mergePanelControls({ ...READY, step, mergeability: "conflicts", hasDetectedMerge: true }),
  ];
  expect(controls("building")).toEqual(["running", "running"]);
  expect(controls("done")).toEqual(["done", "done"]);
  expect(controls("failed")).toEqual(["recheck", "recheck"]);
});
