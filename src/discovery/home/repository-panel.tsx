/*
 * Draws a list of repositories for the dashboard with a filter, a limit and a button to see the
 * rest. The reading passes through a fixed chain: known items, sorted by the caller's comparator,
 * narrowed by the filter text, then cut to the limit. What is left at the end, together with the
 * state of the reading, picks one of five bodies: a retry, placeholders, rows, "no match" or the
 * caller's own empty state. Only the filter text and the expansion are kept here.
 */
import { type ReactNode, useMemo, useState } from "react";
import { Link } from "react-router";
import type { RepositoryView } from "@/events/authority/repository-view";
import { useRepositoryPathOf } from "@/identity/names/use-repository-path";
import { UserAvatar } from "@/identity/people/user-avatar";
import { UserName } from "@/identity/people/user-link";
import { formatCount } from "@/lib/number-text";
import { retryUnread } from "@/nostr/subscriptions/read-from-relays";
import { knownItems, type ListReading } from "@/nostr/subscriptions/relay-progress";
import { PrivateMark } from "@/repo/cards/repository-facts";
import { REPOSITORY_FUZZY_SEARCH_OPTIONS } from "@/repo/lists/repository-list-models";
import { Button } from "@/ui/controls/button";
import { Input } from "@/ui/controls/input";
import { Skeleton } from "@/ui/controls/skeleton";
import { RetryButton } from "@/ui/feedback/retry-controls";
import { useFuzzyFilter } from "@/ui/use-fuzzy-filter";

/**
 * Applies to the unfiltered, collapsed list only.
 */
const DASHBOARD_LIST_LIMIT = 15;

interface RepositoryPanelProps {
  heading: ReactNode;
  /** Stands beside the heading. */
  action?: ReactNode;
  /** Stands below it. */
  note?: ReactNode;
  /**
   * Either items or word of how the reading stands: "unread" and "partly" bring up the retry
   * instead of a list.
   */
  repositories: ListReading<RepositoryView>;
  /**
   * Must keep its identity between renders, as a module function or a memoized one does; a new
   * function each time would sort the list again on every render.
   */
  compare: (a: RepositoryView, b: RepositoryView) => number;
  /** Which repositories these are, for the filter: "repositories". */
  many: string;
  /** While loading. */
  placeholders: number;
  /**
   * For lists where the author is the same in every row.
   */
  hideAuthor?: boolean;
  /**
   * Called on a click on the row, before the router navigates.
   */
  onSelect?: (repository: RepositoryView) => void;
  /**
   * Shown when there are no repositories at all, not when the filter matches none.
   */
  empty: ReactNode;
}

/** Some of the repositories of the dashboard: the first ones of their order, unless people want to see more. */
export function RepositoryPanel({
  heading,
  action,
  note,
  repositories,
  compare,
  many,
  placeholders,
  hideAuthor = false,
  onSelect,
  empty,
}: RepositoryPanelProps) {
  const [text, setText] = useState("");
  const [isExpanded, setExpanded] = useState(false);
  // toSorted makes a copy, so the caller's list keeps its order. Undefined passes through and
  // stands for loading.
  const sorted = useMemo(() => knownItems(repositories)?.toSorted(compare), [repositories, compare]);
  const found = useFuzzyFilter(sorted, text, REPOSITORY_FUZZY_SEARCH_OPTIONS);
  // Spaces alone do not count as a filter, so the limit and its button stay.
  const isFiltered = text.trim() !== "";
  // A filter lifts the limit, so that no match is hidden. Of 40 repositories the first 15 are
  // shown with "Show all 40 repositories" below; if a filter matches 22, all 22 are shown and the
  // button is gone. The expansion is not reset, so clearing the filter brings back the list as it
  // was.
  const shown = isFiltered || isExpanded ? found : found?.slice(0, DASHBOARD_LIST_LIMIT);
  const hint = `Filter ${many}...`;
  // The order of the cases matters: a failed reading is handled before the check for undefined, so
  // that it is not shown as endless loading. The filter field appears only once there is something
  // to filter, and stays when nothing matches, so that the text can be changed.
  return (
    <section>
      <div className="flex min-h-8 flex-wrap items-center justify-end gap-2">
        <h2 className="flex-1 text-base font-semibold wrap-break-word">{heading}</h2>
        {action}
      </div>
      {note}
      {sorted && sorted.length > 0 && (
        <Input
          type="search"
          aria-label={hint}
          placeholder={hint}
          className="mt-2"
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
      )}
      {repositories === "unread" || repositories === "partly" ? (
        <div role="alert" className="mt-3 flex flex-col items-start gap-2 text-muted">
          <p>
            {repositories === "unread"
              ? "None of the relays that list them answered"
              : "None on the relays that answered"}
          </p>
          <RetryButton onRetry={retryUnread} />
        </div>
      ) : shown === undefined ? (
        <div role="status" aria-label={`Loading ${many}`} className="mt-2 empty:hidden">
          {Array.from({ length: placeholders }, (_, row) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they are all the same
            <DashboardRepositoryRowSkeleton key={row} />
          ))}
        </div>
      ) : shown.length > 0 ? (
        <ul className="-mx-2 mt-2">
          {shown.map((repository) => (
            <li key={repository.componentId}>
              <DashboardRepositoryRow repo={repository} hideAuthor={hideAuthor} onSelect={onSelect} />
            </li>
          ))}
        </ul>
      ) : isFiltered ? (
        <p className="mt-3 text-muted [overflow-wrap:anywhere]">
          No {many} match "{text.trim()}"
        </p>
      ) : (
        empty
      )}
      {!isFiltered && found && found.length > DASHBOARD_LIST_LIMIT && (
        <Button variant="link" size="sm" className="mt-1 px-0" onClick={() => setExpanded(!isExpanded)}>
          {isExpanded ? "Show less" : `Show all ${formatCount(found.length)} repositories`}
        </Button>
      )}
    </section>
  );
}

interface DashboardRepositoryRowProps {
  repo: RepositoryView;
  hideAuthor: boolean;
  /**
   * May be undefined but has to be passed, so that the panel cannot forget to hand it on.
   */
  onSelect: ((repository: RepositoryView) => void) | undefined;
}

/**
 * In a narrow row the author's name gives way first: its huge shrink factor takes up nearly all of
 * the shortage before the repository's name is cut. That name is marked as not to be translated.
 */
function DashboardRepositoryRow({ repo, hideAuthor, onSelect }: DashboardRepositoryRowProps) {
  return (
    <Link
      to={useRepositoryPathOf(repo)}
      onClick={() => onSelect?.(repo)}
      className="flex min-h-8 items-center gap-1.5 rounded-md px-2 hover:bg-raised active:bg-pressed max-md:min-h-11"
    >
      {!hideAuthor && (
        <>
          <UserAvatar pubkey={repo.selectedMaintainer} size="xs" noHoverCard />
          <UserName
            pubkey={repo.selectedMaintainer}
            className="max-w-32 shrink-[99999] truncate text-muted"
            noHoverCard
          />
          <span className="text-muted">/</span>
        </>
      )}
      <span translate="no" className="truncate font-medium">
        {repo.name}
      </span>
      <PrivateMark repository={repo} />
    </Link>
  );
}

/**
 * As tall as a row at both widths, 8 and 11 units, so that the list does not jump when it loads.
 */
function DashboardRepositoryRowSkeleton() {
  return (
    <div className="flex h-8 items-center max-md:h-11">
      <Skeleton className="h-4 w-3/5" />
    </div>
  );
}
