/*
 * Shows the pull requests and patches of a repository with their toolbar and filters. The items
 * come from the context of the repository, useItemList filters and sorts them, and ItemListBox
 * gets a function that draws each row. The filters for type, status and target branch write into
 * one view state, from which the next list follows. Marks of CI runs are provided for the ids in
 * that list, and stack badges appear on the rows once the stacks are known.
 */
import { GitBranch } from "lucide-react";
import { memo, useCallback, useMemo } from "react";
import { CiMark, CiMarksProvider } from "@/ci/runs/ci-marks";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { PatchPrSummary } from "@/events/threads/current-item-state";
import { getStackChildren, getStackPosition, type PrStackMap } from "@/events/threads/pull-request-stacks";
import { StatusIcon } from "@/repo/items/item-status";
import { useRepoItems } from "@/repo/items/repo-items-context";
import { useRepoContext } from "@/repo/repo-context";
import { useDefaultBranch } from "@/repo/use-default-branch";
import { Badge } from "@/ui/controls/badge";
import { MultiSelectCombobox } from "@/ui/controls/multi-select-combobox";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "@/ui/controls/select";
import { nameText } from "@/ui/name";
import { PageHead } from "@/ui/page-head";
import { useInferredStacks } from "../stacks/use-inferred-stacks";
import { ItemListBox } from "./item-list-box";
import { ItemRow, itemPath } from "./item-rows";
import { FILTER_SELECT_CLASSES, ListToolbar } from "./list-toolbar";
import type { RepoListView } from "./list-view-state";
import { useItemList } from "./use-item-list";

/**
 * The values go into typeFilter as they are; "patch" is also the itemType by which a row picks its
 * label.
 */
const PR_TYPE_FILTER_OPTIONS = [
  { value: "pr", label: "Pull Requests" },
  { value: "patch", label: "Patches" },
];

/** Pull requests and patches. */
export function PrsPage() {
  const { repo, basePath } = useRepoContext();
  const { prs, reading, askAgain } = useRepoItems();
  const stacks = useInferredStacks();
  // What is shown stays undefined until something is known of the items, which is not the same as
  // an empty list.
  const { view, sorting, choices, shown, isFiltered } = useItemList("prs", prs);
  // Depends on nothing that a filter changes, so ItemListBox gets the same function while somebody
  // types. Whatever else a row comes to use must join the dependencies, or rows would be drawn
  // with old values.
  const showRow = useCallback(
    (pr: PatchPrSummary) => <PrListRow key={pr.id} pr={pr} repo={repo} basePath={basePath} stacks={stacks} />,
    [repo, basePath, stacks],
  );
  // Unconfirmed items are rows as well and need their marks too. The array stays the same one
  // until the list changes; as long as nothing is known, it is empty.
  const prIds = useMemo(
    () => (shown ? [...shown.accepted, ...shown.unconfirmed].map(({ id }) => id) : []),
    [shown],
  );
  return (
    <div className="mx-auto max-w-[1280px] space-y-3 px-4 py-4">
      <PageHead
        title={`PRs - ${repo.name}`}
        description={repo.description || "Browse pull requests for this repository"}
      />
      <h1 className="sr-only">Pull requests</h1>
      <ListToolbar
        list="prs"
        view={view}
        sorting={sorting}
        choices={choices}
        beforeFilters={
          <MultiSelectCombobox
            placeholder="Type"
            options={PR_TYPE_FILTER_OPTIONS}
            selected={view.state.typeFilter}
            onChange={(typeFilter) => view.update({ typeFilter })}
          />
        }
      >
        {choices.targetBranches.length > 0 && (
          <TargetBranchFilter view={view} branches={choices.targetBranches} />
        )}
      </ListToolbar>
      <CiMarksProvider of="pull requests" ids={prIds}>
        <ItemListBox
          variant="pr"
          repo={repo}
          choices={choices}
          statuses={view.state.statusFilter}
          onStatuses={(statusFilter) => view.update({ statusFilter })}
          shown={shown}
          isFiltered={isFiltered}
          reading={reading}
          askAgain={askAgain}
          empty={{ title: "No PRs yet", hint: "PRs and patches sent to this repository will appear here" }}
        >
          {showRow}
        </ItemListBox>
      </CiMarksProvider>
    </div>
  );
}

interface PrListRowProps {
  pr: PatchPrSummary;
  repo: RepositoryView;
  /**
   * Where the repository's pages begin; itemPath makes the link of the row from it.
   */
  basePath: string;
  /** Undefined until they are known. */
  stacks: PrStackMap | undefined;
}

/**
 * Drawn again only when one of these props is another object or string. The stacks are one prop
 * for the whole list, so a new map draws every row again, even those in no stack.
 */
const PrListRow = memo(function PrListRow({ pr, repo, basePath, stacks }: PrListRowProps) {
  return (
    <ItemRow
      item={pr}
      path={itemPath(basePath, "prs", pr.id, repo)}
      repo={repo}
      itemLabel={pr.itemType === "patch" ? "patch" : "pull request"}
      icon={<StatusIcon status={pr.status} variant={pr.itemType} />}
      badges={
        <>
          <CiMark id={pr.id} />
          {stacks && <StackBadge stacks={stacks} id={pr.id} />}
          {pr.targetBranch && <TargetBranchBadge branch={pr.targetBranch} />}
        </>
      }
    />
  );
});

/**
 * The first case that holds wins: an ambiguous parent, then more than one child, then a place in a
 * line. Layer 2 of 3 reads "2/3". An item to which none applies gets the empty array, so that its
 * text is undefined and no badge is drawn.
 */
function StackBadge({ stacks, id }: { stacks: PrStackMap; id: string }) {
  // Worked out beforehand, but used only when neither ambiguity nor branching has been found, as a
  // single number would mislead there.
  const place = getStackPosition(stacks, id);
  const [text, title] =
    stacks.get(id)?.status === "ambiguous"
      ? ["Stack?", "Inferred stack parent is ambiguous"]
      : getStackChildren(stacks, id).length > 1
        ? ["Stack", "Inferred stack branches"]
        : place
          ? [`${place.position}/${place.size}`, `Inferred stack: layer ${place.position} of ${place.size}`]
          : [];
  if (!text) return null;
  return (
    <Badge variant="secondary" title={title}>
      <GitBranch aria-hidden />
      {text}
    </Badge>
  );
}

/**
 * Screen readers get the sentence; the arrow and the shortened line are hidden from them, so that
 * the branch isn't read twice.
 */
function TargetBranchBadge({ branch }: { branch: string }) {
  return (
    <Badge variant="outline" title={`Targets non-default branch ${branch}`}>
      <span className="sr-only">Targets branch {branch}</span>
      <span aria-hidden className="truncate font-mono">
        → {nameText(branch)}
      </span>
    </Badge>
  );
}

/** Branches have names of their own, so the two general choices stand apart by a sign that no branch may have. */
const [ANY, DEFAULT] = [":any", ":default"];

/**
 * The view state knows three cases: undefined for all branches, an empty string for the default
 * branch, and otherwise the name of a branch. The select works with a string for each, so value
 * and choose translate in opposite directions and must be changed together.
 */
function TargetBranchFilter({ view, branches }: { view: RepoListView; branches: readonly string[] }) {
  // The name serves the label only. The filter itself stores the empty string, so a choice of the
  // default branch holds even before its name is known.
  const { defaultBranchName } = useDefaultBranch();
  const { targetBranchFilter: chosen } = view.state;
  // Undefined has to be tested by itself, since the empty string is falsy too: undefined gives
  // ":any", "" gives ":default", and "dev" stays "dev".
  const value = chosen === undefined ? ANY : chosen || DEFAULT;
  // The way back: ":any" gives undefined, ":default" gives "", "dev" stays. The key is passed even
  // when undefined, because update spreads the changes over the old state and would otherwise keep
  // the branch chosen before.
  const choose = (next: string) =>
    view.update({ targetBranchFilter: next === ANY ? undefined : next === DEFAULT ? "" : next });
  return (
    <Select value={value} onValueChange={choose}>
      <SelectTrigger aria-label="Filter by target branch" className={FILTER_SELECT_CLASSES}>
        <GitBranch aria-hidden className="size-4 shrink-0" />
        <SelectValue placeholder="Target branch" />
      </SelectTrigger>
      <SelectContent>
        <SelectItem value={ANY}>All target branches</SelectItem>
        <SelectItem value={DEFAULT}>
          {defaultBranchName ? `Default (${defaultBranchName})` : "Default branch"}
        </SelectItem>
        {branches.map((branch) => (
          <SelectItem key={branch} value={branch}>
            {nameText(branch)}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  );
}
