import { codeOfVersion } from "@/events/items/pull-request-versions";
import { tagValues } from "@/events/tag-values";
import type { GitCommit } from "@/git/objects/commit-objects";
import type { PrItem } from "@/patches/model/pull-request-model";
import type { MergeBase } from "@/patches/model/use-merge-base";

/** The commit that merged an item, as whoever merged it says; undefined while it isn't merged. */
export function mergeCommitOf({ status, timelineNodes }: PrItem): string | undefined {
  if (status !== "resolved") return undefined;
  return timelineNodes
    .flatMap((node) =>
      node.type === "status" && node.authorised ? tagValues(node.event, "merge-commit") : [],
    )
    .at(-1);
}

/** Whether that commit brought an earlier version to the branch, which still lacks the newest. */
export function lacksNewestVersion(
  { event, itemType, revisions, tip }: PrItem,
  { start }: MergeBase,
  { hash, parents }: GitCommit,
): boolean {
  const landed = [hash, ...parents.slice(1)];
  const hasLanded = (id: string | undefined) => id !== undefined && landed.includes(id);
  if (hasLanded(tip.commitId)) return false;
  // It may have come there in another way since. Of patches only the merge tells.
  const isElsewhere = itemType === "pr" && (start.status !== "read" || start.value.status !== "unmerged");
  return (
    !isElsewhere && [codeOfVersion(event), ...revisions].some(({ tipCommitId }) => hasLanded(tipCommitId))
  );
}
