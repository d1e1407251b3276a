/*
 * Draws the page with a repository's issues. The items come from the repository's context,
 * useItemList turns them into the view, the choices and the shown items, and the toolbar and the
 * list box draw those. Both write their changes into the same view, so the status chips and the
 * other filters act on one state. Rows are drawn by a function handed down to the box.
 */
import { memo, useCallback } from "react";
import { BegunTexts } from "@/conversation/drafts/begun-texts";
import type { RepositoryView } from "@/events/authority/repository-view";
import { repoCoordinate } from "@/events/coordinates";
import type { ItemSummary } from "@/events/threads/current-item-state";
import { StatusIcon } from "@/repo/items/item-status";
import { useRepoItems } from "@/repo/items/repo-items-context";
import { useRepoContext } from "@/repo/repo-context";
import { PageHead } from "@/ui/page-head";
import { NewIssueButton, takesIssues } from "../new-issue/new-issue-dialog";
import { ItemListBox } from "./item-list-box";
import { ItemRow, itemPath } from "./item-rows";
import { ListToolbar } from "./list-toolbar";
import { useItemList } from "./use-item-list";

export function IssuesPage() {
  const { repo, basePath, pubkey, identifier } = useRepoContext();
  const { issues, reading, askAgain } = useRepoItems();
  const { view, sorting, choices, shown, isFiltered } = useItemList("issues", issues);
  // ItemListBox remembers its drawn rows by this function, so a new one at each drawing would redo
  // the whole list with every letter typed. The key is set here because ItemRows maps over the
  // items with it directly.
  const showRow = useCallback(
    (issue: ItemSummary) => <IssueListRow key={issue.id} issue={issue} repo={repo} basePath={basePath} />,
    [repo, basePath],
  );
  return (
    <div className="mx-auto max-w-[1280px] space-y-3 px-4 py-4">
      <PageHead
        title={`Issues - ${repo.name}`}
        description={repo.description || "Browse issues for this repository"}
      />
      <h1 className="sr-only">Issues</h1>
      {!takesIssues(repo) && <BegunTexts subject={repoCoordinate(pubkey, identifier)} />}
      <ListToolbar list="issues" view={view} sorting={sorting} choices={choices} />
      <ItemListBox
        variant="issue"
        repo={repo}
        choices={choices}
        statuses={view.state.statusFilter}
        onStatuses={(statusFilter) => view.update({ statusFilter })}
        shown={shown}
        isFiltered={isFiltered}
        reading={reading}
        askAgain={askAgain}
        empty={{ title: "No issues yet", hint: "Issues sent to this repository will appear here" }}
        action={<NewIssueButton />}
      >
        {showRow}
      </ItemListBox>
    </div>
  );
}

interface IssueListRowProps {
  issue: ItemSummary;
  repo: RepositoryView;
  basePath: string;
}

/**
 * memo compares the three props one by one: a row is skipped as long as its issue and repository
 * are the same objects and the base path is the same text.
 */
const IssueListRow = memo(function IssueListRow({ issue, repo, basePath }: IssueListRowProps) {
  return (
    <ItemRow
      item={issue}
      path={itemPath(basePath, "issues", issue.id, repo)}
      repo={repo}
      itemLabel="issue"
      icon={<StatusIcon status={issue.status} />}
    />
  );
});
