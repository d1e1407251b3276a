import type { NostrEvent } from "applesauce-core/helpers/event";
import { IssueResolutionFactory } from "@/events/items/issue-resolution-event";
import { isStatusEvent } from "@/events/items/status-event";
import { getStateCommit } from "@/events/repository/state-event";
import { type GitCommit, parseCommitObject } from "@/git/objects/commit-objects";
import type { PackableObject } from "@/git/objects/git-objects";
import { timeToOverrule } from "@/repo/items/time-to-overrule";
import { findIssueResolutions } from "./find-issue-resolutions";
import { type MergeFlow, refNameOf } from "./merge-flow";

export function readCommits(objects: readonly PackableObject[]): GitCommit[] {
  return objects.flatMap(({ type, data, hash }) => {
    if (type !== "commit") return [];
    try {
      return [parseCommitObject(data, hash)];
    } catch {
      return []; // it closes nothing
    }
  });
}

/**
 * Closes the issues that the commits of a merge name. The merge is done by then, so that an issue whose status can't be
 * signed or published is left as it is.
 */
export async function autoResolveIssuesFromCommits(
  flow: MergeFlow,
  newTipHash: string,
  pushedObjects: readonly PackableObject[],
): Promise<NostrEvent[]> {
  const { issueAutoResolve, currentStateEvent, branch, itemCoords, memberCoords, account } = flow;
  const { issues, earlierCommits, publishIssueStatus } = issueAutoResolve;
  const resolutions = findIssueResolutions({
    commits: [...readCommits(pushedObjects), ...earlierCommits],
    newTipHash,
    branchHead: branch.head,
    signedHead: getStateCommit(currentStateEvent, refNameOf(branch)),
    issues,
  });
  const statuses: NostrEvent[] = [];
  for (const resolution of resolutions) {
    const { issue } = resolution;
    try {
      const relatedEvent = { id: flow.rootEventId, pubkey: flow.rootAuthorPubkey };
      const draft = IssueResolutionFactory.create({ ...resolution, relatedEvent }, itemCoords, account.self);
      const status = await account.sign(
        await draft.created(timeToOverrule(issue, memberCoords, isStatusEvent)),
      );
      await publishIssueStatus(status, issue);
      flow.onEvent?.(status);
      statuses.push(status);
    } catch {
      // The issue stays open, where everybody sees it.
    }
  }
  return statuses;
}
