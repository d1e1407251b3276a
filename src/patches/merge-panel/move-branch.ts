/*
 * Runs one attempt to move a branch and keeps the page's run and attempt state in step with it. It
 * settles which signed state to build on, builds a flow whose callbacks report back to the page,
 * and passes that flow to the caller's move function. If a rival push got there first, the attempt
 * is adjusted before the error goes on to the caller.
 */
import type { NostrEvent } from "nostr-tools/pure";
import { readRefsNow } from "@/git/push/push-ref-update";
import { BranchMovedError } from "@/git/push/push-rivals";
import { formatPushSummary, type PushProgress } from "@/git/push/push-to-grasp-servers";
import type { ActionContext } from "@/identity/accounts/action-runner";
import { countedText } from "@/lib/number-text";
import { findRepositoryStates } from "@/nostr/loaders/current-replaceable";
import type { BranchUpdateResult } from "../merge/merge-and-push";
import { afterRival, announcedAttempt, findStateToBuildOn } from "../merge/merge-attempts";
import { type MergeFlow, refNameOf } from "../merge/merge-flow";
import { buildMergeFlow, type MergeScene } from "./build-merge-flow";
import type { useMergeRun } from "./use-merge-run";

/** Moves a branch on from its latest signed state, and tells the page how that goes. Gives what to say of servers and issues. */
export async function moveBranch(
  { repo, pool, branch, ...item }: Omit<MergeScene, "base">,
  latest: NostrEvent | undefined,
  account: ActionContext,
  { setRun, attempt, setAttempt }: Omit<ReturnType<typeof useMergeRun>, "run">,
  move: (flow: MergeFlow) => Promise<BranchUpdateResult>,
): Promise<string> {
  const ref = refNameOf(branch);
  // On another branch, a merge into the default one that is still on its way goes on beside this.
  const isLatestLost = pool.getState().authoritativeRefs.get(ref)?.isSubstitute;
  // The servers are asked only if the branch's current ref is a substitute for the signed one;
  // otherwise the empty list saves the requests.
  const serversWithoutLatest = isLatestLost ? await readRefsNow(pool, repo.graspCloneUrls) : [];
  // A function and not a value, since the states are looked up a second time after a rival's push,
  // when newer ones may have come in.
  const findStates = () => findRepositoryStates(repo.identifier, repo.confirmedMaintainers);
  const base = findStateToBuildOn(latest, findStates(), attempt, serversWithoutLatest);
  // Kept beside the page state, because the summary at the end needs the last value and a state
  // setter gives nothing back to read.
  let progress: PushProgress | undefined;
  const flow = await buildMergeFlow({ ...item, repo, pool, base, branch }, account, {
    onStep: (step) => setRun((current) => ({ ...current, step })),
    onPublication: (publication) => {
      setAttempt(announcedAttempt(publication.event, base, branch));
      setRun((current) => ({ ...current, publication }));
    },
    onProgress: (latest) => {
      progress = latest;
      setRun((current) => ({ ...current, progress: latest }));
    },
    // Marks the attempt that onPublication stored. Without one it stays undefined.
    onPushed: () => setAttempt((current) => current && { ...current, isPushed: true }),
  });
  const { issueStatuses } = await move(flow).catch((error) => {
    if (error instanceof BranchMovedError) {
      const { commitId } = error;
      setAttempt((current) => current && afterRival(current, ref, commitId, findStates()));
      setRun(({ progress: _, ...current }) => current); // what servers took of it no longer counts
    }
    // Thrown again in every case: the handler only tidies up state, and the caller still has to
    // learn of the failure.
    throw error;
  });
  const servers = progress ? ` ${formatPushSummary(progress)}` : "";
  return servers + autoResolvedIssuesSuffix(issueStatuses.length);
}

function autoResolvedIssuesSuffix(count: number): string {
  return count === 0 ? "" : ` Auto-resolved ${countedText(count, "issue")} from commit keywords.`;
}
