/*
 * Prepares what a merge needs to sign, publish and push, and wraps it in callbacks for the code
 * that runs the merge. Refs to keep and a lost head are read first, so a problem there ends the
 * merge before any callback exists. The callbacks share one push: publishing a state behaves
 * differently once it is set, and the check for rivals does nothing without it. That check has to
 * follow a successful push, because it also releases the hold on the pool.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { markEventPrivate } from "@/device/private-repository-registry";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { PatchEvent } from "@/events/items/patch-event";
import { getStateCommit, type PlacedRef } from "@/events/repository/state-event";
import { shortCommitId } from "@/git/objects/commit-ids";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { findEarlierStates } from "@/git/push/earlier-states";
import { getPackableObjects, pushRefUpdate } from "@/git/push/push-ref-update";
import { BranchMovedError } from "@/git/push/push-rivals";
import type { PushProgress, TakenPush } from "@/git/push/push-to-grasp-servers";
import { isBuiltOn, readRefsToKeep } from "@/git/push/read-refs-to-keep";
import type { ActionContext } from "@/identity/accounts/action-runner";
import { graspServiceListIncludes } from "@/lib/grasp-service-address";
import { isNewerEvent, newestEventOf } from "@/lib/newest-first";
import { eventStore } from "@/nostr/event-store";
import { findRepositoryStates } from "@/nostr/loaders/current-replaceable";
import { buildPublishGroups } from "@/nostr/outbox/publish-groups";
import { publishStateToGraspRelays } from "@/nostr/outbox/publish-to-each-relay";
import { type StateToBuildOn, withoutLost } from "../merge/merge-attempts";
import {
  type IssuesToClose,
  type MergeBranch,
  type MergeFlow,
  type MergeStep,
  refNameOf,
} from "../merge/merge-flow";
import type { PrItem } from "../model/pull-request-model";
import { prevailsOver, type StatePublication } from "./state-relay-check";

/** The item that lands, and the branch it lands on. */
export interface MergeScene {
  readonly pr: PrItem;
  /** Those of its newest version, when it is a series. */
  readonly patches: readonly PatchEvent[];
  readonly repo: RepositoryView;
  readonly pool: GitServerPool;
  readonly branch: MergeBranch;
  readonly toClose: IssuesToClose;
  readonly base: StateToBuildOn;
}

/** What is told while a merge runs. */
interface MergeNews {
  readonly onStep: (step: MergeStep) => void;
  readonly onPublication: (publication: StatePublication) => void;
  /** Goes on being called while the slower servers take the push. */
  readonly onProgress: (progress: PushProgress) => void;
  /** The first server has it. */
  readonly onPushed: () => void;
}

/**
 * Where somebody gone had moved the branch on to, when the servers no longer tell: the merge was prepared without that. What
 * only servers say is looked at before anybody signs it.
 */
async function readLostHead(
  { repo, pool, branch, base }: Pick<MergeScene, "repo" | "pool" | "branch" | "base">,
  refsToKeep: readonly PlacedRef[],
): Promise<MergeFlow["lostHead"]> {
  const refName = refNameOf(branch);
  const commitId = refsToKeep.find(({ name }) => name === refName)?.commitId;
  // No ref to keep for this branch, or one at the head the merge already builds on, means that
  // nothing was lost.
  if (commitId === undefined || commitId === branch.head) return undefined;
  // The commit counts only if a state of the team names it and is newer than the base. Without a
  // base state, any such state will do.
  const isSigned = findEarlierStates(repo).ofTeam.some(
    (state) =>
      getStateCommit(state, refName) === commitId && (!base.state || isNewerEvent(state, base.state)),
  );
  // The signature is checked first, which spares a look at the history when nobody signed the
  // commit. A commit that is not built on the current head is not taken along.
  if (!isSigned || !(await isBuiltOn(commitId, branch.head, pool))) return undefined;
  // Without these objects the merge stops here rather than going on without the lost commit.
  const objects = await getPackableObjects(pool, commitId, [branch.head]);
  if (!objects)
    throw new Error(
      `A former maintainer had moved ${branch.name} on to ${shortCommitId(commitId)}, which can't be fetched now. Nothing was changed. Try again when all git servers answer, or take those that are gone for good off the list in the settings.`,
    );
  return { commitId, objects };
}

/** Everything that moving the branch takes. */
export async function buildMergeFlow(
  { pr, patches, repo, pool, branch, toClose, base }: MergeScene,
  account: ActionContext,
  { onStep, onPublication, onProgress, onPushed }: MergeNews,
): Promise<MergeFlow> {
  const publishAbout = (event: NostrEvent, author?: string) =>
    account.publish(event, buildPublishGroups(account.self, repo.confirmedMemberCoordinates, [author]));
  const refName = refNameOf(branch);
  const { state: currentStateEvent, lostStates } = base;
  // Looks the states up again on each call, so that one which arrives during the merge is seen.
  // Those already known as lost are left out each time.
  const findStates = () =>
    withoutLost(findRepositoryStates(repo.identifier, repo.confirmedMaintainers), lostStates);

  // Only relays that belong to the repository's Grasp servers are asked to acknowledge the state.
  const graspRelays = repo.relays.filter((url) => graspServiceListIncludes(url, repo.graspServerAddresses));
  // Stays undefined until a push has succeeded, which is how the callbacks below tell the time
  // before it from the time after.
  let push: TakenPush | undefined;
  // Whoever leaves the page now still wants all servers to get the merge, and to know that it counts.
  let letGo = () => {};
  const refsToKeep = await readRefsToKeep(repo, currentStateEvent, pool);

  return {
    identifier: repo.identifier,
    branch,
    currentStateEvent,
    refsToKeep,
    lostHead: await readLostHead({ repo, pool, branch, base }, refsToKeep),
    lostState: lostStates[0],
    account,
    rootEventId: pr.id,
    rootAuthorPubkey: pr.pubkey,
    rootKind: pr.event.kind,
    itemCoords: pr.repoCoords,
    memberCoords: repo.confirmedMemberCoordinates,
    patchEventIds: patches,
    onStep,
    onEvent: (event) => {
      // A state doesn't point at its repository: what is private would be written to the device.
      if (repo.isPrivate) markEventPrivate(event);
      // Comes after the mark, which must be in place when the store gets the event.
      eventStore.add(event);
    },
    findStates,
    // One relay that accepts is enough: with one yes out of three the merge goes on. With none, or
    // with no relay to ask, it fails. The answers are passed on before the error is thrown, so
    // they can be shown with it, but only for a state published before the push.
    publishStateToGrasp: async (state) => {
      const answers = await publishStateToGraspRelays(state, graspRelays);
      if (!push) onPublication({ event: state, answers });
      if (!answers.some(({ ok }) => ok)) {
        throw new Error(
          push
            ? "The merge was pushed, but no Grasp relay acknowledged the state event that keeps what somebody else signed meanwhile."
            : "No Grasp relay acknowledged the state event. Git objects have not been pushed.",
        );
      }
    },
    // Holds the pool from before the push until all servers have settled. A failed push lets go at
    // once, since no later step would do it.
    pushObjects: async (objects, refUpdate, state) => {
      letGo = pool.subscribe(() => {});
      try {
        push = await pushRefUpdate(pool, objects, refUpdate, {
          targetCloneUrls: repo.graspCloneUrls,
          currentStateEvent: state,
          fallbackUrls: pr.tip.cloneUrls,
          onUpdate: onProgress,
        });
      } catch (error) {
        letGo();
        throw error;
      }
      onPushed();
    },
    // Looks for somebody else's move of the branch during the push. If our state prevails on the
    // relays, the merge stands. Otherwise the push first gives way to the other commit, and then
    // the error ends the merge.
    outlastRivals: async (state) => {
      if (!push) return;
      try {
        // Only states newer than ours can be rivals. With ours at 110 and others at 100 and 120,
        // the commit of the one at 120 is asked for.
        const commitId = await push.findRival(() =>
          getStateCommit(newestEventOf(findStates().filter((other) => isNewerEvent(other, state))), refName),
        );
        if (!commitId) return;
        if (await prevailsOver(state, { refName, commitId }, graspRelays, repo.confirmedMaintainers)) return;
        await push.giveWayTo(commitId);
        throw new BranchMovedError(refName, commitId, true);
      } finally {
        // Not awaited, so that slow servers don't hold up the outcome. It runs on every way out
        // once there was a push.
        void push.settled.then(letGo);
      }
    },
    publishStatusBroadly: (status) => publishAbout(status, pr.pubkey),
    // Unlike a status, the state goes to the fallback relays as well.
    broadcastStateBroadly: (state) =>
      account.publish(state, [
        ...buildPublishGroups(account.self, repo.confirmedMemberCoordinates),
        "fallback-relays",
      ]),
    issueAutoResolve: {
      ...toClose,
      publishIssueStatus: (status, issue) => publishAbout(status, issue.pubkey),
    },
  };
}
