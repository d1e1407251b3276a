/*
 * Decides whether the merge panel is shown at all, and hands it the code, the merge run and a flag
 * for when the page is still working.
 */
import { BrowserMergePanel } from "@/patches/merge-panel/browser-merge-panel";
import type { useMergeRun } from "@/patches/merge-panel/use-merge-run";
import type { PrItem } from "@/patches/model/pull-request-model";
import { isElsewhere } from "@/repo/items/item-repository";
import { useRepoContext } from "@/repo/repo-context";
import { useOwnRights } from "@/repo/use-own-rights";
import type { PrCode } from "./use-pr-code";

interface MergeSectionProps {
  pr: PrItem;
  code: PrCode;
  mergeRun: ReturnType<typeof useMergeRun>;
  isNewVersion: boolean;
}

/** The merge panel, for maintainers and as long as there is something to merge. It stays for whoever has just merged. */
export function MergeSection({ pr, code, mergeRun, isNewVersion }: MergeSectionProps) {
  const { repo } = useRepoContext();
  const rights = useOwnRights();
  const { target, newest, commits, mergeBase } = code;

  const hasServers = repo.graspCloneUrls.length + repo.additionalGitServerUrls.length > 0;
  const isUnmerged = pr.status === "open" || pr.status === "draft";
  // A pull request needs a tip commit to merge, a series at least one patch.
  const hasCode = pr.itemType === "pr" ? pr.tip.commitId !== undefined : newest.series.length > 0;
  // Each condition alone hides the panel. The last one lets it outlive the change of status: once
  // a merge is pushed the item is no longer open or draft, but isPushed keeps the panel in place.
  if (
    !rights.merge ||
    isElsewhere(pr, repo) || // it would end up in this one
    repo.isBuzz ||
    !hasServers ||
    !hasCode ||
    !(isUnmerged || mergeRun.attempt?.isPushed)
  )
    return null;
  // Commits that are being read make the page busy only if there is a range to read them from.
  return (
    <BrowserMergePanel
      pr={pr}
      patches={newest.series}
      target={target}
      mergeBase={mergeBase}
      isPageBusy={mergeBase.computing || (newest.range !== undefined && commits.state.status === "reading")}
      mergeRun={mergeRun}
      isNewVersion={isNewVersion}
    />
  );
}
