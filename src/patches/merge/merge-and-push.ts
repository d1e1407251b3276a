/*
 * Carries a prepared merge or fast-forward out to relays and git servers. Both exported functions
 * end in publishDefaultBranchUpdate, which checks the fast-forward, signs and announces the new
 * state, pushes the objects, marks the item as merged and then spreads the state widely. The order
 * matters: a git server takes a push only for a state announced before it, and the item is called
 * merged only once the push went through. The MergeFlow handed from step to step supplies the
 * signing, pushing and publishing.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { isStatusEvent, MergedStatusFactory } from "@/events/items/status-event";
import { assertFastForward } from "@/git/commit-graph";
import { shortCommitId } from "@/git/objects/commit-ids";
import type { GitIdentity } from "@/git/objects/commit-objects";
import type { PackableObject } from "@/git/objects/git-objects";
import { messageOf } from "@/lib/error-message";
import { timeToOverrule } from "@/repo/items/time-to-overrule";
import { announceBranch, keepBranchAnnounced } from "./announce-branch";
import { buildMergeCommit, type MergeMessageInput, type PreparedMerge } from "./merge-commit";
import { type MergeFlow, refNameOf } from "./merge-flow";
import { autoResolveIssuesFromCommits } from "./resolve-issues-from-commits";

export interface BranchUpdateResult {
  /**
   * The one that keepBranchAnnounced gave back, not simply the one that went out with the push.
   */
  state: NostrEvent;
  status: NostrEvent;
  issueStatuses: readonly NostrEvent[];
}

/** The branch has the merge, and only the item doesn't say so. */
export class UnmarkedMergeError extends Error {
  constructor(branch: string, reason: unknown) {
    super(
      `This is on ${branch} now, but isn't marked as merged: ${messageOf(reason, "nobody could be told")}`,
    );
  }
}

/** Signs where the branch is from now on, and pushes. */
async function moveBranchTo(flow: MergeFlow, newTip: string, objects: readonly PackableObject[]) {
  const { branch, onStep, onEvent } = flow;
  const announced = await announceBranch(flow, newTip);
  onStep?.("pushing");
  const refUpdate = { refName: refNameOf(branch), oldHash: branch.head, newHash: newTip };
  await flow.pushObjects(objects, refUpdate, announced.state);
  // Told only after the push, as the commits of the state can't be read before. If the push
  // throws, the state is never shown.
  onEvent?.(announced.state);
  return announced;
}

/** Moves the branch to a new tip: signs the state, pushes, and tells that the item is merged. */
async function publishDefaultBranchUpdate(
  flow: MergeFlow,
  newTip: string,
  objects: readonly PackableObject[],
): Promise<BranchUpdateResult> {
  const { account, itemCoords, memberCoords, currentStateEvent, branch, lostHead, onStep, onEvent } = flow;
  // The default branch may go on without a state. For another branch this throws before anything
  // is signed or pushed.
  if (!branch.isDefault && !currentStateEvent) {
    throw new Error("Cannot safely update a non-default branch without the current repository state.");
  }
  // This path only puts the branch back on the lost commit and then throws even if all went well:
  // the merge was built on branch.head, so pushing it as well would leave out what was just
  // restored.
  if (lostHead) {
    const announced = await moveBranchTo(flow, lostHead.commitId, lostHead.objects);
    await flow.outlastRivals(announced.state);
    await flow.broadcastStateBroadly(await keepBranchAnnounced(flow, lostHead.commitId, announced));
    throw new Error(
      `Not merged yet: a former maintainer had moved ${branch.name} on to ${shortCommitId(lostHead.commitId)}, which no longer counted. It does again. Check again to build on that.`,
    );
  }
  // Comes before the first signature, so that a tip that fails here leaves relays and servers as
  // they were.
  assertFastForward(objects, branch.head, newTip);
  const announced = await moveBranchTo(flow, newTip, objects);

  onStep?.("publishing-status");
  const item = { id: flow.rootEventId, pubkey: flow.rootAuthorPubkey, kind: flow.rootKind };
  const merged = MergedStatusFactory.create(item, itemCoords, account.self, newTip, flow.patchEventIds);
  const draft = await merged.created(timeToOverrule(item, memberCoords, isStatusEvent));
  // Servers are asked while the maintainer signs, so that nobody waits for both.
  const signing = account.sign(draft);
  // The catch only keeps a refused signature from cutting this wait short: signing itself still
  // rejects where it is awaited below. A failure of outlastRivals does end the update here, before
  // any status is published.
  await Promise.all([signing.catch(() => {}), flow.outlastRivals(announced.state)]);
  const state = await keepBranchAnnounced(flow, newTip, announced);
  try {
    await flow.publishStatusBroadly(await signing);
  } catch (reason) {
    // The branch has moved by now, so its state is spread even without a status. allSettled drops
    // a failure of the broadcast, as the error has to tell why the status failed.
    await Promise.allSettled([flow.broadcastStateBroadly(state)]);
    throw new UnmarkedMergeError(branch.name, reason);
  }
  const status = await signing;
  onEvent?.(status);
  const issueStatuses = await autoResolveIssuesFromCommits(flow, newTip, objects);
  onStep?.("broadcasting-state");
  await flow.broadcastStateBroadly(state);
  onStep?.("done");
  return { state, status, issueStatuses };
}

/** Merges a pull request or a series that was applied to its own base. */
export async function mergeWithLocalMergeCommit(
  flow: MergeFlow,
  merge: PreparedMerge,
  committer: GitIdentity,
  message: MergeMessageInput,
): Promise<BranchUpdateResult & { mergeCommit: PackableObject }> {
  flow.onStep?.("building");
  const mergeCommit = await buildMergeCommit(merge, committer, message);
  // merge.objects doesn't hold the merge commit yet. Without it, the push would name a tip that it
  // doesn't bring along.
  const result = await publishDefaultBranchUpdate(flow, mergeCommit.hash, [...merge.objects, mergeCommit]);
  return { ...result, mergeCommit };
}

/** Moves the branch to commits that were applied on its tip. */
export async function fastForwardAndPush(
  flow: MergeFlow,
  { objects, newTipCommitHash }: { objects: readonly PackableObject[]; newTipCommitHash: string },
): Promise<BranchUpdateResult & { newTipCommitHash: string }> {
  flow.onStep?.("building");
  // No commit is made here: the new tip has to come from the commits that were applied before.
  return { ...(await publishDefaultBranchUpdate(flow, newTipCommitHash, objects)), newTipCommitHash };
}
