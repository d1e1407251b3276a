/*
 * Turns the merge panel's status and step into an icon and a sentence, with notes on what to know
 * before merging. The step goes first in both: only while it is “idle” does the status count, and
 * from then on the progress of the running operation takes its place. The icon goes through two
 * tables, from status to mark and from mark to picture. The text is chosen by a switch over the
 * status, which draws further details from the mergeability result.
 */
import { CircleCheck, CircleX, GitMerge, LoaderCircle, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { countedText } from "@/lib/number-text";
import { nameText } from "@/ui/name";
import type { Mergeability } from "../merge-analysis/mergeability";
import { MERGE_STEP_LABELS, type MergePanelStatus, type PanelStep } from "./merge-panel-state";

type Mark = "good" | "warning" | "bad" | "busy" | "neutral";

/**
 * The icons are hidden from screen readers, since the sentence beside them carries the meaning.
 */
const MARKS: Record<Mark, ReactNode> = {
  good: <CircleCheck className="text-open" aria-hidden />,
  warning: <TriangleAlert className="text-warning" aria-hidden />,
  bad: <CircleX className="text-danger" aria-hidden />,
  busy: <LoaderCircle className="animate-spin text-muted" aria-hidden />,
  neutral: <GitMerge className="text-muted" aria-hidden />,
};

/**
 * Applies to an idle panel only. Being a full Record, it forces a choice of mark for any status
 * that is added.
 */
const STATUS_MARKS: Record<MergePanelStatus, Mark> = {
  idle: "neutral",
  loading: "busy",
  ready: "good",
  "already-merged": "good",
  "detected-merged": "good",
  "waiting-for-stack-parent": "neutral",
  "ready-apply-only": "warning",
  "local-only": "warning",
  error: "warning",
  conflicts: "bad",
};

export function MergeStatusIcon({ status, step }: { status: MergePanelStatus; step: PanelStep }) {
  // The step overrides the status unless it is idle. A “conflicts” status gives the bad mark at
  // rest, the spinner while the step is “pushing”, and the good mark once it is “done”.
  const mark =
    step === "idle" ? STATUS_MARKS[status] : step === "done" ? "good" : step === "failed" ? "bad" : "busy";
  return <span className="shrink-0 py-1 *:size-5">{MARKS[mark]}</span>;
}

/** How texts call what is merged. */
export type MergedKind = "PR" | "patch";

export function countCommits(count: number): string {
  return countedText(count, "commit");
}

interface MergeStatusTextProps {
  status: MergePanelStatus;
  step: PanelStep;
  /**
   * The full result behind the status. Details such as behindCount or reason exist only on some of
   * its variants, so its own status has to be checked before they can be read.
   */
  mergeability: Mergeability;
  kind: MergedKind;
  branch: string;
  isDraft: boolean;
  /** The base of the patches was guessed from their time. */
  isBaseGuessed: boolean;
  /**
   * Matters only for the status that waits for a stack parent, where its first eight characters
   * are shown.
   */
  stackParentId: string | undefined;
}

/** The panel's own sentence, and what else a maintainer should know before pressing its button. */
export function MergeStatusText({ step, ...facts }: MergeStatusTextProps) {
  // The step is split off from the other props, because WhatTheBranchSays is reached only when
  // idle and has no use for it.
  const { kind, branch } = facts;
  if (step === "idle") return <WhatTheBranchSays {...facts} />;
  // With “idle” and “done” dealt with, what remains is a running step or “failed”, and
  // MERGE_STEP_LABELS has a text for each. The idle check has to come first: that table has no
  // entry for it.
  if (step !== "done") return <Sentence>{MERGE_STEP_LABELS[step]}</Sentence>;
  return (
    <Sentence>
      {kind === "PR" ? "PR" : "Patch"} merged into <Code>{branch}</Code>
    </Sentence>
  );
}

function WhatTheBranchSays({
  status,
  mergeability,
  kind,
  branch,
  isDraft,
  isBaseGuessed,
  stackParentId = "",
}: Omit<MergeStatusTextProps, "step">) {
  const target = <Code>{branch}</Code>;
  // There is no default case: each status returns its own text, so the compiler can point out one
  // that is added and not handled.
  switch (status) {
    case "idle":
      return <Sentence>Merge status unavailable</Sentence>;
    case "loading":
      return (
        <Sentence>
          Checking if this {kind} can be merged into {target}...
        </Sentence>
      );
    case "ready": {
      // Status and mergeability are separate props, so the check is needed for the compiler to
      // allow these fields. The defaults stand for “nothing to remark”: not behind, and all hashes
      // verified, hence no note. With a behindCount of 3 a PR is advised to update its branch,
      // while a patch is told that it still applies cleanly.
      const { behindCount = 0, allHashesVerified = true } =
        mergeability.status === "ready" ? mergeability : {};
      return (
        <>
          <Sentence>Ready to merge into {target}</Sentence>
          {isDraft && <Note>This {kind} is still a draft.</Note>}
          {behindCount > 0 && (
            <Note>
              Target branch is {countCommits(behindCount)} ahead of the {kind} base
              {kind === "PR" ? ". Consider updating the PR branch first." : ", but patches apply cleanly."}
            </Note>
          )}
          {isBaseGuessed && (
            <Note>
              Merge base approximated from patch timestamp (no <Code>parent-commit</Code> tag).
            </Note>
          )}
          {!allHashesVerified && (
            <Note>
              The patches give another commit than the one they name. The difference may be cosmetic (GPG
              signatures, whitespace, timezone encoding), or that commit holds other code.
            </Note>
          )}
        </>
      );
    }
    case "waiting-for-stack-parent":
      return (
        <>
          <Sentence>Not ready to merge</Sentence>
          <Note>
            Waiting for stack parent PR #{stackParentId.slice(0, 8)} to land on {target} first.
          </Note>
        </>
      );
    case "detected-merged":
      return (
        <>
          <Sentence>Detected already merged into {target}</Sentence>
          <Note>Publish the missing merged status event to update this PR.</Note>
        </>
      );
    case "already-merged":
      return (
        <>
          <Sentence>
            {kind === "PR" ? "PR" : "Patch"} tip is already reachable from {target}
          </Sentence>
          <Note>The {kind} tip is in the branch history; checking for a missing merged status event.</Note>
        </>
      );
    case "ready-apply-only":
      return <Sentence>Patches apply cleanly to tip of {target}</Sentence>;
    case "local-only":
      return <Sentence>This {kind} can only be merged locally</Sentence>;
    case "conflicts":
      return <Sentence>This patch has conflicts with {target}</Sentence>;
    // The reason is added only if there is one. A guessed base is mentioned here as well, as it
    // may be what made the check fail.
    case "error":
      return (
        <>
          <Sentence>
            Could not determine mergeability
            {mergeability.status === "error" && mergeability.reason && `: ${mergeability.reason}`}
          </Sentence>
          {isBaseGuessed && (
            <Note>Merge base was approximated from patch timestamp — it may be incorrect.</Note>
          )}
        </>
      );
  }
}

function Sentence({ children }: { children: ReactNode }) {
  return <p className="font-semibold wrap-anywhere">{children}</p>;
}

function Note({ children }: { children: ReactNode }) {
  return <p className="text-sm text-muted">{children}</p>;
}

/**
 * Takes a plain string and not any node, because the text goes through nameText before it is
 * shown.
 */
export function Code({ children }: { children: string }) {
  return (
    <code className="rounded-sm bg-raised px-1 py-0.5 font-mono text-[0.92em] wrap-anywhere">
      {nameText(children)}
    </code>
  );
}
