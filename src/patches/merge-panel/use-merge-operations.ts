/*
 * Carries out the three things a maintainer can do here: merge with a merge commit, apply patches
 * on top of the branch, or only publish a missing merged status. Each goes through perform, which
 * runs it for the active account, records its step in the shared merge run and shows a toast for
 * success or failure. The two that change the branch also pass through moveFrom, which checks the
 * repository state before moveBranch does the work. After a failure, startOver returns the run to
 * idle.
 */
import { REPO_STATE_KIND } from "@/events/event-kinds";
import { isStatusEvent, MergedStatusFactory } from "@/events/items/status-event";
import { shortCommitId } from "@/git/objects/commit-ids";
import type { PackableObject } from "@/git/objects/git-objects";
import { type Action, type ActionContext, actionRunner } from "@/identity/accounts/action-runner";
import { messageOf } from "@/lib/error-message";
import { buildPublishGroups } from "@/nostr/outbox/publish-groups";
import { timeToOverrule } from "@/repo/items/time-to-overrule";
import { useRepoContext, useRepoState, useResolvedRepo } from "@/repo/repo-context";
import { useRepositoryReplaceablePreflight } from "@/repo/write-preflight/use-repository-preflight";
import { toast } from "@/ui/feedback/toast-store";
import type { FoundMergeCommit } from "../merge/find-merge-commit";
import {
  type BranchUpdateResult,
  fastForwardAndPush,
  mergeWithLocalMergeCommit,
  UnmarkedMergeError,
} from "../merge/merge-and-push";
import type { MergeMessageInput } from "../merge/merge-commit";
import type { MergeBranch, MergeFlow } from "../merge/merge-flow";
import { committerNow } from "../merge-analysis/committer-now";
import type { BranchRange } from "../merge-analysis/fetch-branch-objects";
import type { PreparedReplay, ReadyMerge } from "../merge-analysis/mergeability";
import type { MergeScene } from "./build-merge-flow";
import type { PanelStep } from "./merge-panel-state";
import { countCommits } from "./merge-status";
import { moveBranch } from "./move-branch";
import type { MergeRun, useMergeRun } from "./use-merge-run";

/**
 * Used both when markMerged fails and when a merge ends in an UnmarkedMergeError.
 */
const UNMARKED = "Could not mark as merged";

interface Success {
  title: string;
  description: string;
}

/** What maintainers do with a pull request or a series, and how it is getting on. */
export function useMergeOperations(
  {
    pr,
    patches,
    branch,
    message,
    toClose,
  }: Pick<MergeScene, "pr" | "patches" | "toClose"> & {
    /**
     * The head is left out because each operation supplies the one it was prepared on.
     */
    branch: Omit<MergeBranch, "head">;
    message: MergeMessageInput;
  },
  mergeRun: ReturnType<typeof useMergeRun>,
) {
  const { setRun } = mergeRun;
  const { repo, git } = useRepoContext();
  const { repoState } = useRepoState();
  const { execute, retryReading } = useRepositoryReplaceablePreflight(useResolvedRepo());
  // Merges into the latest run, so progress and publication recorded meanwhile survive a change of
  // step.
  const report = (news: Partial<MergeRun>) => setRun((current) => ({ ...current, ...news }));

  const perform = async (
    firstStep: PanelStep,
    failure: { title: string; description: string },
    operation: (account: ActionContext) => Promise<Success>,
  ) => {
    // Replaces the whole run instead of merging, which clears the error, progress and publication
    // of an earlier attempt.
    setRun({ step: firstStep });
    try {
      await actionRunner.run(
        (): Action => async (account) => {
          // Reached only if the operation resolves; a rejection skips this toast and ends in the
          // catch below.
          toast(await operation(account));
        },
      );
      report({ step: "done" });
    } catch (error) {
      // The error isn't thrown on: callers learn of it from the "failed" step, and the same text
      // appears in the panel's run and in the toast.
      const description = messageOf(error, failure.description);
      report({ step: "failed", error: description });
      const title = error instanceof UnmarkedMergeError ? UNMARKED : failure.title;
      toast({ title, description, variant: "destructive" });
    }
  };

  /** Fails when somebody has signed another state since. */
  const moveFrom = (
    head: string,
    account: ActionContext,
    move: (flow: MergeFlow) => Promise<BranchUpdateResult>,
  ): Promise<string> => {
    const { pool } = git;
    // Thrown inside perform, so it ends as a failed step like other errors.
    if (!pool) throw new Error("Git pool unavailable");
    // The expected id is that of the state this page has now, or null when it has none.
    const request = {
      kind: REPO_STATE_KIND,
      actorPubkey: account.self,
      expectedEventId: repoState?.event.id ?? null,
      holdWriteWindow: true,
    };
    // The head that the operation was prepared on completes the branch here.
    const scene = { pr, patches, repo, pool, toClose, branch: { ...branch, head } };
    return execute(request, ({ winner }) => moveBranch(scene, winner, account, mergeRun, move));
  };

  const merge = (
    { merge, missingRange }: ReadyMerge,
    fetchBranchObjects: (range: BranchRange) => Promise<readonly PackableObject[]>,
  ) =>
    perform(
      "building",
      { title: "Merge failed", description: "Merge failed unexpectedly" },
      async (account) => {
        // Fetched before moveFrom, so the state check and the write window don't have to wait for
        // this download.
        const branchObjects = missingRange ? await fetchBranchObjects(missingRange) : [];
        // The push needs the branch's objects as well as the new ones: with 3 fetched and 2 in the
        // merge, whole.objects holds 5, the fetched ones first.
        const whole = { ...merge, objects: [...branchObjects, ...merge.objects] };
        // moveFrom returns only a string, so the callback hands the commit's hash out through this
        // variable.
        let mergeCommit = "";
        const outcome = await moveFrom(merge.targetHead, account, async (flow) => {
          const committer = await committerNow(account.self);
          const result = await mergeWithLocalMergeCommit(flow, whole, committer, message);
          mergeCommit = result.mergeCommit.hash;
          return result;
        });
        // The outcome follows the full stop directly, so any text in it has to bring its own
        // leading space.
        return {
          title: pr.itemType === "pr" ? "PR merged" : "Patch merged",
          description: `Merge commit ${shortCommitId(mergeCommit)} pushed to ${branch.name}.${outcome}`,
        };
      },
    );

  const applyToTip = ({ targetHead, newTipCommitHash, objects }: PreparedReplay) =>
    perform(
      "building",
      { title: "Apply failed", description: "Apply failed unexpectedly" },
      async (account) => {
        // The replay has fixed the new tip's hash already, so no committer or message is needed at
        // this point.
        const outcome = await moveFrom(targetHead, account, (flow) =>
          fastForwardAndPush(flow, { objects, newTipCommitHash }),
        );
        const tip = shortCommitId(newTipCommitHash);
        // The number counts the patches of the item, not the objects pushed.
        return {
          title: "Patch applied",
          description: `${countCommits(patches.length)} applied to ${branch.name} (tip: ${tip}).${outcome}`,
        };
      },
    );

  /** Only tells that the item is merged: somebody did that elsewhere. */
  const markMerged = (commit: FoundMergeCommit) =>
    perform(
      "publishing-status",
      { title: UNMARKED, description: "Could not publish merged status" },
      async ({ self, sign, publish }) => {
        // Neither the branch nor the repository state is touched, so this goes without moveFrom
        // and its check.
        const status = MergedStatusFactory.create(pr.event, pr.repoCoords, self, commit.hash, patches);
        const time = timeToOverrule(pr, repo.confirmedMemberCoordinates, isStatusEvent);
        const groups = buildPublishGroups(self, repo.confirmedMemberCoordinates, [pr.pubkey]);
        // The time has to be set before signing, because a Nostr event's id and signature cover
        // created_at.
        await publish(await sign(await status.created(time)), groups);
        return {
          title: "Marked as merged",
          description: `Detected merge commit ${shortCommitId(commit.hash)} and published the missing merged status.`,
        };
      },
    );

  /** Forgets what failed. Relays that couldn't be asked for the latest state are asked again. */
  const startOver = () => {
    retryReading();
    setRun({ step: "idle" });
  };

  return {
    merge,
    applyToTip,
    markMerged,
    startOver,
  };
}
