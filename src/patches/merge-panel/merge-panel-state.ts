import type { MergeStep } from "../merge/merge-flow";
import type { MergeabilityStatus } from "../merge-analysis/mergeability";

/** How far an operation has come that was begun on this page. */
export type PanelStep = "idle" | MergeStep | "failed";

export const MERGE_STEP_LABELS: Readonly<Record<Exclude<PanelStep, "idle">, string>> = {
  building: "Building merge commit...",
  "publishing-state": "Publishing state to Grasp...",
  pushing: "Pushing to git server...",
  "publishing-status": "Publishing merged status...",
  "broadcasting-state": "Broadcasting state event...",
  done: "Complete!",
  failed: "Failed",
};

export type MergePanelStatus = MergeabilityStatus | "detected-merged" | "waiting-for-stack-parent";

/** All that decides what the merge panel shows and offers. */
export interface MergePanelFacts {
  readonly step: PanelStep;
  readonly mergeability: MergeabilityStatus;
  /** The client can push to every server that the repository names. */
  readonly canPush: boolean;
  /** The branch can be moved without losing what else the signed state says. */
  readonly isBranchSafe: boolean;
  /** A merge commit of the item was found on the branch, though no status says so. */
  readonly hasDetectedMerge: boolean;
  readonly isScanning: boolean;
  /** Whether another pull request has to land first; undefined while that can't be known. */
  readonly hasOpenStackParent: boolean | undefined;
}

/** What the branch says about the item. */
export function mergePanelStatus(facts: MergePanelFacts): MergePanelStatus {
  if (facts.step === "idle" && facts.hasDetectedMerge) return "detected-merged";
  if (facts.hasOpenStackParent && facts.mergeability === "ready") return "waiting-for-stack-parent";
  return facts.mergeability;
}

export type MergeControl =
  | "checking"
  | "scanning"
  | "recheck"
  | "mark-merged"
  | "merge-after-parent"
  | "merge"
  | "merge-locally"
  | "apply-to-tip"
  | "running"
  | "done";

/** The controls at the panel's right, in their order. One operation runs at a time: each waits for "idle". */
export function mergePanelControls(facts: MergePanelFacts): MergeControl[] {
  const { step, mergeability, canPush, isBranchSafe, hasDetectedMerge, hasOpenStackParent } = facts;
  if (step === "done") return ["done"];
  if (step === "failed") return ["recheck"];
  if (step !== "idle") return ["running"];
  // Whoever has written the commit may be wrong about what it merges: the item can still be merged.
  const mayPush = canPush && isBranchSafe;
  const isReady = mayPush && mergeability === "ready";
  const offers: [MergeControl, boolean][] = [
    ["checking", mergeability === "loading" && !hasDetectedMerge],
    ["scanning", facts.isScanning && !hasDetectedMerge],
    ["recheck", mergeability === "error" || mergeability === "conflicts"],
    ["mark-merged", hasDetectedMerge],
    ["merge-after-parent", isReady && hasOpenStackParent === true],
    ["merge", isReady && hasOpenStackParent === false],
    [
      "merge-locally",
      (mergeability === "local-only" || (!canPush && mergeability !== "already-merged")) &&
        hasOpenStackParent === false,
    ],
    ["apply-to-tip", mayPush && mergeability === "ready-apply-only"],
  ];
  return offers.flatMap(([control, isOffered]) => (isOffered ? control : []));
}
