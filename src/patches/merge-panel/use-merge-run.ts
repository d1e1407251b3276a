import type { NostrEvent } from "applesauce-core/helpers/event";
import { useState } from "react";
import type { PushProgress } from "@/git/push/push-to-grasp-servers";
import type { PanelStep } from "./merge-panel-state";
import type { StatePublication } from "./state-relay-check";

/** How an operation that was begun on this page is getting on. */
export interface MergeRun {
  readonly step: PanelStep;
  readonly error?: string;
  readonly progress?: PushProgress;
  readonly publication?: StatePublication;
}

/** Where a branch is while its signed state says otherwise. */
export interface UnmovedBranch {
  readonly head: string;
  /** What was signed for it before; undefined when nothing was. */
  readonly signedHead: string | undefined;
}

export interface UnpushedState {
  readonly stateId: string;
  /** What it was made from. */
  readonly previous: NostrEvent | undefined;
  /** Those that had come to nothing before. */
  readonly lostStates: readonly NostrEvent[];
  readonly branch: UnmovedBranch;
}

/**
 * What was begun to merge an item. The item's page keeps it: an operation goes on while its maintainer looks at other
 * parts of the page, and must not seem undone, or be offered again, to whoever comes back.
 */
export function useMergeRun() {
  const [run, setRun] = useState<MergeRun>({ step: "idle" });
  /** A state that relays announce although no git server took its commits, and where the branch really is. */
  const [unpushed, setUnpushed] = useState<UnpushedState>();
  /** A git server has the merge. */
  const [wasPushed, setWasPushed] = useState(false);
  return { run, setRun, unpushed, setUnpushed, wasPushed, setWasPushed };
}
