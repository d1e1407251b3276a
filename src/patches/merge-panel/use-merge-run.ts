import { useState } from "react";
import type { ItemStatus } from "@/events/threads/current-item-state";
import type { PushProgress } from "@/git/push/push-to-grasp-servers";
import type { MergeAttempt } from "../merge/merge-attempts";
import type { PanelStep } from "./merge-panel-state";
import type { StatePublication } from "./state-relay-check";

/** How an operation that was begun on this page is getting on. */
export interface MergeRun {
  readonly step: PanelStep;
  readonly error?: string;
  readonly progress?: PushProgress;
  readonly publication?: StatePublication;
}

/**
 * What was begun to merge an item. The item's page keeps it: an operation goes on while its maintainer looks at other
 * parts of the page, and must not seem undone, or be offered again, to whoever comes back.
 */
export function useMergeRun(status: ItemStatus) {
  const [run, setRun] = useState<MergeRun>({ step: "idle" });
  // Whoever opens a merged item again has more to merge.
  const [statusBefore, setStatusBefore] = useState(status);
  if (status !== statusBefore) {
    setStatusBefore(status);
    if (statusBefore === "resolved" && run.step === "done") setRun({ step: "idle" });
  }
  /** The last one whose state was announced. */
  const [attempt, setAttempt] = useState<MergeAttempt>();
  return { run, setRun, attempt, setAttempt };
}
