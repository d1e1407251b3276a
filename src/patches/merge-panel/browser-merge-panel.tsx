/*
 * Brings together what is known about landing an item and turns it into one status, a row of
 * controls and the notices beneath. The merge analysis, the push order, the state of the branch
 * and the running merge are boiled down to a set of facts, from which both status and controls are
 * derived. Each control then picks its element from a table. The run itself is handed in by the
 * caller: the operations started here work on it, and its step decides whether the panel shows
 * offers, progress or results.
 */
import { CircleCheck, LoaderCircle, RotateCw } from "lucide-react";
import { Fragment, type ReactNode } from "react";
import type { PatchEvent } from "@/events/items/patch-event";
import { commitOn } from "@/git/pool/clone-url-tracker";
import { type RepositoryGitPool, usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { branchRef } from "@/lib/ref-name";
import { useRepoContext, useRepoState } from "@/repo/repo-context";
import { useRefsToKeep } from "@/repo/use-refs-to-keep";
import { Button } from "@/ui/controls/button";
import { Card } from "@/ui/controls/card";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import { toast } from "@/ui/feedback/toast-store";
import { useCopyWithRecovery } from "@/ui/feedback/use-copy-with-recovery";
import type { UnmovedBranch } from "../merge/merge-attempts";
import { canPushToAllServers, type Mergeability } from "../merge-analysis/mergeability";
import { useMergeAnalysis } from "../merge-analysis/use-merge-analysis";
import { useMergePrefetch } from "../merge-analysis/use-merge-prefetch";
import type { PrItem } from "../model/pull-request-model";
import type { MergeBase } from "../model/use-merge-base";
import { usePushOrder } from "../model/use-push-order";
import type { TargetBranchInfo } from "../model/use-target-branch";
import { ApplyToTipButton, BlockedMergeButton, MarkMergedButton, MergeButton } from "./merge-buttons";
import {
  ApplyOnlyNotice,
  ConflictList,
  DetectedMergeNotice,
  FailureBox,
  IncludedPrsNotice,
  KeptRefsNotice,
  LeftOutNotice,
  LocalMergeBox,
  LostCommitNotice,
  MergeBaseNotice,
  ScanLimitNotice,
  type UnsignedCommits,
  UnsignedCommitsNotice,
} from "./merge-notices";
import {
  MERGE_STEP_LABELS,
  type MergeControl,
  mergePanelControls,
  mergePanelStatus,
} from "./merge-panel-state";
import { MergeStatusIcon, MergeStatusText } from "./merge-status";
import { PushResultList } from "./push-result-list";
import { useIssuesToClose } from "./use-issues-to-close";
import { useMergeMessage } from "./use-merge-message";
import { useMergeOperations } from "./use-merge-operations";
import type { useMergeRun } from "./use-merge-run";
import { useMergedStackParent } from "./use-merged-stack-parent";

/**
 * The caller looks up the target branch and the merge base and holds the run; the panel reads them
 * and keeps no state of its own for them.
 */
interface BrowserMergePanelProps {
  pr: PrItem;
  /** Those of its newest version, when it is a series. */
  patches: readonly PatchEvent[];
  target: TargetBranchInfo;
  mergeBase: MergeBase;
  /** The page still reads from git: what a merge may need later can wait. */
  isPageBusy: boolean;
  /** It has come while the page was read. */
  isNewVersion: boolean;
  mergeRun: ReturnType<typeof useMergeRun>;
}

/** Where maintainers land a pull request or a series of patches. */
export function BrowserMergePanel({
  pr,
  patches,
  target,
  mergeBase,
  isPageBusy,
  isNewVersion,
  mergeRun,
}: BrowserMergePanelProps) {
  const { repo, git, basePath } = useRepoContext();
  const { repoState } = useRepoState();
  // Only these two flags are selected from the pool's state, as one boolean that says whether the
  // pool is at work.
  const isPoolBusy = usePoolStatePart(git, ({ loading, pulling }) => loading || pulling);
  // Without a target name the branch counts as main, so that the texts and ref lookups below have
  // a name to work with.
  const { targetBranchName: branch = "main", targetIsDefaultBranch, unmovedBranch } = target;
  const { openStackParent, includedPrs } = mergeBase;
  const kind = pr.itemType === "pr" ? "PR" : "patch";

  const { run } = mergeRun;
  const isIdle = run.step === "idle";
  // The last argument tells the analysis that a run has left its idle step, which includes a run
  // that is done or has failed.
  const analysis = useMergeAnalysis(pr, patches, target.targetBranchHead, mergeBase, !isIdle);
  const { recheck, isBaseGuessed, detection, mergedBy } = analysis;
  const order = usePushOrder(pr, target.targetBranchHead);
  // A finished analysis is held back as loading until the push order is known too. Otherwise a
  // merge could be offered with an empty list of left-out pushes, and its question would not warn
  // of them.
  const mergeability: Mergeability = order ? analysis.mergeability : { status: "loading" };
  const leftOut = order?.leftOut ?? [];
  // A merge found on the branch counts only while nothing runs here. Once a run has started, its
  // own steps and results are shown instead.
  const detected = isIdle ? mergedBy : undefined;
  const canPush = canPushToAllServers(repo);
  // A range is passed only when a merge can really be offered: it is ready, all servers take a
  // push and no merge was found. Without a range nothing is read ahead. Page reads, pool work and
  // the scan for a merge come first, as each of them counts as busy. The function that comes back
  // is given to the merge operation, which can still read a range that was not fetched ahead.
  const fetchBranchObjects = useMergePrefetch(
    git.pool,
    mergeability.status === "ready" && canPush && !detected ? mergeability.missingRange : undefined,
    isPageBusy || isPoolBusy || detection.isScanning,
  );

  // Status and controls are derived from these same facts, so they can't contradict each other
  // through different inputs. The stack parent keeps three values: undefined, which is not
  // settled, stays undefined, null becomes false and a parent becomes true. Turning undefined into
  // false would claim that no parent is open before that is known.
  const facts = {
    step: run.step,
    mergeability: mergeability.status,
    canPush,
    isBranchSafe: targetIsDefaultBranch || Boolean(repoState),
    hasDetectedMerge: detected !== undefined,
    isScanning: isIdle && detection.isScanning,
    hasOpenStackParent: openStackParent === undefined ? undefined : openStackParent !== null,
  };
  const status = mergePanelStatus(facts);
  const controls = mergePanelControls(facts);
  // Not every kind of mergeability has this field, so it is looked for before it is read.
  const mismatch = "mergeBaseMismatch" in mergeability ? mergeability.mergeBaseMismatch : undefined;
  const mergedStackParent = useMergedStackParent(mismatch?.computed, pr);

  const unsigned = useUnsignedCommits(git, branch, unmovedBranch);
  // The commit is given only when the ref is marked as a substitute. For an ordinary ref, or none,
  // this is undefined and the notice about a lost commit stays away.
  const substitute = usePoolStatePart(git, ({ authoritativeRefs }) => {
    const ref = authoritativeRefs.get(branchRef(branch));
    return ref?.isSubstitute ? ref.commitId : undefined;
  });
  const refsToKeep = useRefsToKeep();
  const message = useMergeMessage(pr);
  const toClose = useIssuesToClose(mergeability, message, unsigned, targetIsDefaultBranch);
  const operations = useMergeOperations(
    { pr, patches, branch: { name: branch, isDefault: targetIsDefaultBranch }, message, toClose },
    mergeRun,
  );
  // Both controls end in a moved branch. The warnings about unsigned commits, kept refs and a lost
  // commit depend on this, as they don't matter when nothing can be moved.
  const movesBranch = controls.includes("merge") || controls.includes("apply-to-tip");

  // Shared by the questions of both buttons that move the branch, so that merging and applying
  // warn of the same things.
  const unseen = { signsOthers: unsigned !== undefined, isNewVersion, includedPrs, leftOut };

  const copy = useCopyWithRecovery();
  // Eight characters of the ID name the item: one that starts with 0123456789 gives 01234567.
  const localCommand = `tavrel merge ${pr.id.slice(0, 8)} && git push`;
  const copyLocalCommand = () =>
    copy(localCommand, () => toast({ title: "Local merge command copied", description: localCommand }));
  // The old run is dropped before the analysis is asked again, since the analysis is told whether
  // a run is idle.
  const retry = () => {
    operations.startOver();
    return recheck();
  };

  // The record type demands an entry for each control, so a new control can't be forgotten here.
  // All entries are built on every render, also those that are not shown. Those that need data
  // therefore check for it first and come to an empty value without it, which React leaves out.
  // The same checks narrow the type of mergeability for the buttons.
  const offers: Record<MergeControl, ReactNode> = {
    checking: <span className="text-sm text-muted">Checking...</span>,
    scanning: <span className="text-sm text-muted">Checking recent history...</span>,
    recheck: (
      <Button variant="outline" onClick={retry}>
        <RotateCw aria-hidden />
        Recheck
      </Button>
    ),
    "mark-merged": detected && (
      <MarkMergedButton
        kind={kind}
        branch={branch}
        commit={detected}
        onConfirm={() => operations.markMerged(detected)}
      />
    ),
    "merge-after-parent": openStackParent && <BlockedMergeButton parentId={openStackParent.rootId} />,
    merge: mergeability.status === "ready" && (
      <MergeButton
        kind={kind}
        branch={branch}
        behindCount={mergeability.behindCount}
        serverCount={repo.graspCloneUrls.length}
        unseen={unseen}
        closes={toClose.issues}
        onConfirm={() => operations.merge(mergeability, fetchBranchObjects)}
      />
    ),
    "merge-locally": (
      <Tooltip>
        <TooltipTrigger asChild>
          <Button variant="outline" onClick={copyLocalCommand}>
            Local merge only
          </Button>
        </TooltipTrigger>
        <TooltipContent>Copy local merge command</TooltipContent>
      </Tooltip>
    ),
    "apply-to-tip": mergeability.status === "ready-apply-only" && (
      <ApplyToTipButton
        branch={branch}
        unseen={unseen}
        closes={toClose.issues}
        mergeStrategyError={mergeability.mergeStrategyError}
        onConfirm={() => operations.applyToTip(mergeability.replay)}
      />
    ),
    running: (
      <span className="flex items-center gap-1.5 text-sm text-muted">
        <LoaderCircle className="size-4 animate-spin" aria-hidden />
        {run.step !== "idle" && MERGE_STEP_LABELS[run.step]}
      </span>
    ),
    done: (
      <span className="flex items-center gap-1.5 text-sm text-open">
        <CircleCheck className="size-4" aria-hidden />
        Done
      </span>
    ),
  };

  const { search } = detection;
  const { progress, publication, error } = run;
  // Failed runs count as over too: some servers may have taken the push before the failure, and
  // the result list tells which.
  const isOver = run.step === "done" || run.step === "failed";
  // Decides whether a failure gets its own box. With progress and no success, the result list
  // alone tells of it. With two successes and a later error, the list and the box are both shown.
  // Without any progress the box stands alone and gets the answers of the relays.
  const wasPushed = progress !== undefined && progress.successCount > 0;
  // Notices that help to decide are shown only while the run is idle or a control can move the
  // branch. The notice about a mismatched base waits until the stack parent is settled, and it
  // never appears together with the one about included pull requests, as they need opposite
  // lengths of the same list.
  return (
    <Card role="region" aria-label="Merge" className="space-y-3 p-4">
      <div className="flex flex-wrap items-start gap-x-3 gap-y-3">
        <MergeStatusIcon status={status} step={run.step} />
        <div role="status" className="min-w-0 flex-1 basis-56 py-1">
          <MergeStatusText
            status={status}
            step={run.step}
            mergeability={mergeability}
            kind={kind}
            branch={branch}
            isDraft={pr.status === "draft"}
            isBaseGuessed={isBaseGuessed}
            stackParentId={openStackParent?.rootId}
          />
        </div>
        {controls.length > 0 && (
          <div className="flex min-h-8 flex-wrap items-center gap-2">
            {controls.map((control) => (
              <Fragment key={control}>{offers[control]}</Fragment>
            ))}
          </div>
        )}
      </div>
      {isIdle && !detected && !openStackParent && includedPrs.length > 0 && (
        <IncludedPrsNotice included={includedPrs} />
      )}
      {isIdle && leftOut.map((push) => <LeftOutNotice key={push.pubkey} push={push} />)}
      {isIdle && !detected && mismatch && openStackParent !== undefined && includedPrs.length === 0 && (
        <MergeBaseNotice
          mismatch={mismatch}
          openStackParent={openStackParent}
          mergedStackParent={mergedStackParent}
          branch={branch}
        />
      )}
      {movesBranch && unsigned && (
        <UnsignedCommitsNotice commits={unsigned} branch={branch} basePath={basePath} />
      )}
      {movesBranch && refsToKeep.length > 0 && <KeptRefsNotice refs={refsToKeep} />}
      {movesBranch && substitute && !unmovedBranch && (
        <LostCommitNotice head={substitute} basePath={basePath} />
      )}
      {isIdle && !detected && search?.hitLimit && (
        <ScanLimitNotice
          search={search}
          isBaseStated={pr.tip.explicitMergeBase !== undefined}
          onLookBack={detection.lookBackFurther}
        />
      )}
      {detected && <DetectedMergeNotice commit={detected} kind={kind} branch={branch} />}
      {isOver && progress && <PushResultList progress={progress} publication={publication} />}
      {controls.includes("merge-locally") && (
        <LocalMergeBox
          repo={repo}
          reason={mergeability.status === "local-only" ? mergeability.reason : undefined}
          command={localCommand}
          onCopy={copyLocalCommand}
        />
      )}
      {mergeability.status === "ready-apply-only" && isIdle && (
        <ApplyOnlyNotice reason={mergeability.mergeStrategyError} />
      )}
      {isIdle && mergeability.status === "conflicts" && mergeability.conflicts.length > 0 && (
        <ConflictList conflicts={mergeability.conflicts} />
      )}
      {run.step === "failed" && error && (!progress || wasPushed) && (
        <FailureBox error={error} publication={progress ? undefined : publication} onRetry={retry} />
      )}
    </Card>
  );
}

/**
 * Finds commits on the branch that a merge would sign along, though no state names them yet. A
 * branch that is known not to have moved is judged by its own two heads, any other by the ref that
 * the pool holds as authoritative.
 */
function useUnsignedCommits(
  git: RepositoryGitPool,
  branch: string,
  unmoved: UnmovedBranch | undefined,
): UnsignedCommits | undefined {
  const { repoState } = useRepoState();
  const name = branchRef(branch);
  const ref = usePoolStatePart(git, ({ authoritativeRefs }) => authoritativeRefs.get(name));
  // Looks for a server that serves the unmoved head, so that the notice can say where it comes
  // from. Without an unmoved branch the comparison is with undefined, but the result is then not
  // used.
  const sourceOfUnmoved = usePoolStatePart(
    git,
    ({ urls }) => [...urls.values()].find((server) => commitOn(server, name) === unmoved?.head)?.url,
  );
  // The early returns come after all hooks, which React needs to run in the same order on every
  // render.
  if (!repoState) return undefined;
  if (unmoved)
    return unmoved.head === unmoved.signedHead ? undefined : { ...unmoved, sourceUrl: sourceOfUnmoved };
  // A ref without a signed commit differs from what is served and so counts as unsigned. If both
  // are the same commit, there is nothing to warn of.
  const isSigned = ref?.signed?.commitId === ref?.commitId;
  if (ref?.sourceUrl === undefined || ref.isSubstitute || isSigned) return undefined;
  // The signed head may be undefined here, when the ref has no signed commit at all.
  return { signedHead: ref.signed?.commitId, head: ref.commitId, sourceUrl: ref.sourceUrl };
}
