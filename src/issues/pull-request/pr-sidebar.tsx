/*
 * Shows, beside a pull request, how many commits its branch is ahead of and behind the target.
 * PrSidebar decides whether that comparison has a meaning at all; Divergence then hands the merge
 * base, the target's head and the commit count to usePrDivergence, and draws whichever of the two
 * numbers are known.
 */
import type { ComponentProps } from "react";
import { countedText } from "@/lib/number-text";
import type { PrItem } from "@/patches/model/pull-request-model";
import { useRepoContext } from "@/repo/repo-context";
import { nameText } from "@/ui/name";
import { ItemSidebar } from "../item-page/item-sidebar";
import type { PrCode } from "./use-pr-code";
import { usePrDivergence } from "./use-pr-divergence";

/** Where a pull request stands, and who takes part in it. */
export function PrSidebar({
  code,
  ...controls
}: Omit<ComponentProps<typeof ItemSidebar>, "backPath" | "backLabel" | "children"> & {
  item: PrItem;
  code: PrCode;
}) {
  const { basePath } = useRepoContext();
  const { start } = code.mergeBase;
  // Needs a finished read. While the start is still unknown this is false, so the comparison stays
  // until a merge is certain.
  const isOnBranch = start.status === "read" && start.value.status === "merged";
  return (
    <ItemSidebar {...controls} backPath={`${basePath}/prs`} backLabel="Back to PRs">
      {/* What was merged is neither ahead nor behind. */}
      {controls.item.status !== "resolved" && !isOnBranch && <Divergence pr={controls.item} code={code} />}
    </ItemSidebar>
  );
}

const commits = (count: number) => countedText(count, "commit");

function Divergence({ pr, code }: { pr: PrItem; code: PrCode }) {
  const { pool } = useRepoContext().git;
  const { targetBranchHead, targetBranchName } = code.target;
  const { cloneUrls } = pr.tip;
  const { ahead, behind } = usePrDivergence(
    pool,
    code.mergeBase,
    cloneUrls,
    targetBranchHead,
    code.commitCount,
  );
  // Compared with undefined because 0 is an answer too. The target's name isn't shown without a
  // number to go with it.
  if (ahead === undefined && behind === undefined) return null;
  return (
    <ul className="text-muted tabular-nums">
      {ahead !== undefined && <li>{commits(ahead)} ahead</li>}
      {behind !== undefined && <li>{commits(behind)} behind</li>}
      {targetBranchName && <li>vs {nameText(targetBranchName)}</li>}
    </ul>
  );
}
