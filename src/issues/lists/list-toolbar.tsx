/*
 * Draws what stands above a list: the search field, the menu for the order, the filters and notes
 * about the order. The filters live in the view and the order in the sorting, both handed in; each
 * control writes back just the field it changes. Which filters appear depends on the choices found
 * in the items. The one state kept here is whether the list of authors is open, because its
 * entries are costly to draw. Saving a default order is followed through the sorting as well:
 * pending, failed or tried again.
 */
import { ArrowDownWideNarrow, ChevronDown, Tag, X } from "lucide-react";
import { memo, type ReactNode, useState } from "react";
import { isListSortOption, LIST_SORT_LABELS } from "@/events/app-data/preferences-event";
import { UserAvatar } from "@/identity/people/user-avatar";
import { UserName } from "@/identity/people/user-link";
import { Button } from "@/ui/controls/button";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from "@/ui/controls/dropdown-menu";
import { MultiSelectCombobox } from "@/ui/controls/multi-select-combobox";
import { SearchField } from "@/ui/controls/search-field";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "@/ui/controls/select";
import { RetryButton } from "@/ui/feedback/retry-controls";
import { useGrowingCount } from "@/ui/use-growing-count";
import { type FilterChoices, hasActiveFilters, isTextSearch } from "./filter-items";
import { DEFAULT_STATUS_FILTERS, type ItemListName, type RepoListView } from "./list-view-state";
import type { ListSorting } from "./use-list-sorting";

interface ListToolbarProps {
  list: ItemListName;
  view: RepoListView;
  sorting: ListSorting;
  choices: FilterChoices;
  /** Filters that only this list has. */
  beforeFilters?: ReactNode;
  /**
   * Stands after the filters that all lists share and before the reset button.
   */
  children?: ReactNode;
}

/**
 * Select deals in strings, so no author needs a word of its own. It is turned back into undefined
 * before it reaches the view and must not equal a pubkey.
 */
const ANYBODY = "anybody";

/** As the buttons beside it look. */
export const FILTER_SELECT_CLASSES = "w-auto max-w-52 border-line font-medium";

/** Search, order and filters of a list. */
export function ListToolbar({ list, view, sorting, choices, beforeFilters, children }: ListToolbarProps) {
  const { state, update, reset } = view;
  const { labels, authors } = choices;
  // The order counts as a change as well, measured against the person's default. So the reset
  // button goes away once the chosen order is the default and no filter is changed.
  const isChanged =
    hasActiveFilters(state, DEFAULT_STATUS_FILTERS[list]) || sorting.sort !== sorting.defaultSort;
  // Labels can be chosen as soon as there is one, authors only from two on, since with a single
  // author the choice would make no difference. The reset button does not depend on these: a
  // filter whose control is gone can still be taken back.
  return (
    <div className="space-y-2">
      <div className="flex flex-wrap items-center gap-2">
        <SearchField
          label={`Search ${list === "issues" ? "issues" : "PRs"}, event ID or npub...`}
          value={state.searchQuery}
          onChange={(searchQuery) => update({ searchQuery })}
        />
        <div className="flex flex-wrap items-center gap-2">
          <ListSortMenu sorting={sorting} label={list === "issues" ? "Sort issues" : "Sort pull requests"} />
          {beforeFilters}
          {labels.length > 0 && (
            <MultiSelectCombobox
              placeholder="Label"
              icon={<Tag aria-hidden />}
              options={labels.map((label) => ({ value: label, label }))}
              selected={state.labelFilter}
              onChange={(labelFilter) => update({ labelFilter })}
            />
          )}
          {authors.length > 1 && (
            <AuthorFilter
              authors={authors}
              chosen={state.authorFilter}
              onChoose={(authorFilter) => update({ authorFilter })}
            />
          )}
          {children}
          {isChanged && (
            <Button variant="ghost" onClick={reset}>
              <X aria-hidden />
              Reset
            </Button>
          )}
        </div>
      </div>
      <ListSortNotes sorting={sorting} isSearching={isTextSearch(state.searchQuery)} />
    </div>
  );
}

interface AuthorFilterProps {
  authors: readonly string[];
  chosen: string | undefined;
  /**
   * Undefined stands for all authors.
   */
  onChoose: (author: string | undefined) => void;
}

/**
 * How many entries are drawn when the list opens and how many are added at a time.
 */
const AUTHORS_AT_A_TIME = { first: 30, step: 100 };

/** Hundreds of people may have written: they are looked up only once somebody opens the list, a few at a time. */
function AuthorFilter({ authors, chosen, onChoose }: AuthorFilterProps) {
  const [isOpen, setOpen] = useState(false);
  // While the list is closed the total is 0 and there is nothing to count up to.
  const drawn = useGrowingCount(isOpen ? authors.length : 0, isOpen, AUTHORS_AT_A_TIME);
  // Entries for authors exist only while the list is open, so a closed one looks up nobody but the
  // chosen author. For that reason the trigger draws the chosen author itself instead of relying
  // on an entry. The slice stops at the end of the authors, even if the count were larger.
  return (
    <Select
      open={isOpen}
      onOpenChange={setOpen}
      value={chosen ?? ANYBODY}
      onValueChange={(value) => onChoose(value === ANYBODY ? undefined : value)}
    >
      <SelectTrigger aria-label="Filter by author" className={FILTER_SELECT_CLASSES}>
        <SelectValue placeholder="Author">
          {chosen === undefined ? (
            <span className="text-muted">All Authors</span>
          ) : (
            <ListAuthorOption pubkey={chosen} />
          )}
        </SelectValue>
      </SelectTrigger>
      <SelectContent>
        <SelectItem value={ANYBODY}>All Authors</SelectItem>
        {isOpen && authors.slice(0, drawn).map((pubkey) => <AuthorItem key={pubkey} pubkey={pubkey} />)}
      </SelectContent>
    </Select>
  );
}

/**
 * Each time the count grows the whole list is mapped again. With memo the entries already there
 * are skipped, as their pubkey is the same text, and only the added ones are drawn.
 */
const AuthorItem = memo(function AuthorItem({ pubkey }: { pubkey: string }) {
  return (
    <SelectItem value={pubkey}>
      <ListAuthorOption pubkey={pubkey} />
    </SelectItem>
  );
});

/**
 * Shared by the trigger and the entries, so the chosen author looks alike in both. The hover cards
 * are off for avatar and name, as both stand inside a control.
 */
function ListAuthorOption({ pubkey }: { pubkey: string }) {
  return (
    <span className="flex min-w-0 items-center gap-2">
      <UserAvatar pubkey={pubkey} size="xs" noHoverCard />
      <UserName pubkey={pubkey} className="truncate" noHoverCard />
    </span>
  );
}

function ListSortMenu({ sorting, label }: { sorting: ListSorting; label: string }) {
  // Here sort is the order now in use and defaultSort the saved one. Choosing from the menu
  // changes only the first; the second takes a step of its own.
  const { sort, defaultSort, setSort, makeDefault, pending, signedIn } = sorting;
  // The menu hands back a plain string, which isListSortOption narrows before it is set; anything
  // else is ignored. The entry for saving shows only to somebody signed in whose order differs
  // from the default, and is disabled while a save is under way. The button's label names the
  // order too, since its visible text is hidden on narrow screens.
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="outline" aria-label={`${label}: ${LIST_SORT_LABELS[sort]}`}>
          <ArrowDownWideNarrow aria-hidden />
          {/* On a phone the filters beside it need the room. */}
          <span className="max-sm:hidden">{LIST_SORT_LABELS[sort]}</span>
          <ChevronDown aria-hidden className="opacity-50 max-sm:hidden" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuRadioGroup
          value={sort}
          onValueChange={(value) => isListSortOption(value) && setSort(value)}
        >
          {Object.entries(LIST_SORT_LABELS).map(([option, text]) => (
            <DropdownMenuRadioItem key={option} value={option}>
              {text}
              {option === defaultSort && <span className="ml-auto pl-4 text-muted">Default</span>}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
        {signedIn && sort !== defaultSort && (
          <>
            <DropdownMenuSeparator />
            <DropdownMenuItem
              disabled={pending}
              title="Save for issues and PRs across repositories and devices"
              onSelect={makeDefault}
            >
              {pending ? "Saving…" : "Set default"}
            </DropdownMenuItem>
          </>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

function ListSortNotes({ sorting, isSearching }: { sorting: ListSorting; isSearching: boolean }) {
  const { pending, error, retry } = sorting;
  // The frame is hidden while it has no content, so it takes no room when there is nothing to say.
  // The notes do not exclude one another: during a retry the failure can stand beside the note
  // about saving, with its button marked busy.
  return (
    <div className="space-y-1 text-sm text-muted empty:hidden">
      {pending && <p role="status">Saving default sort…</p>}
      {isSearching && <p>Text search results are ranked by relevance.</p>}
      {error && (
        <div role="alert" className="flex flex-wrap items-center gap-2 text-danger">
          Could not save default sort: {error}
          <RetryButton onRetry={retry} busy={pending} />
        </div>
      )}
    </div>
  );
}
