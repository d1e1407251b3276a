/*
 * Draws the frame around a list: the status chips and the state of loading in its head, then rows,
 * placeholders or a reason why there are none, and a second box for items sent elsewhere. What
 * shows depends on two things together: the shown items, undefined until something is known, and
 * how far the relays were read. Rows win over everything else, so items already known stay visible
 * while more are loading. The box holds no state; choosing statuses and asking again are passed up
 * to the page.
 */
import { LoaderCircle } from "lucide-react";
import { type ReactNode, useMemo } from "react";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { ItemStatus, ItemSummary } from "@/events/threads/current-item-state";
import { mayLackSome, type Reading } from "@/nostr/subscriptions/relay-progress";
import type { AttributionItem } from "@/repo/attribution/addressed-maintainers";
import { RepoMismatchBanner } from "@/repo/attribution/attribution-warnings";
import { Button } from "@/ui/controls/button";
import { ListRowSkeleton } from "@/ui/controls/skeleton";
import type { FilterChoices, ShownItems } from "./filter-items";
import { ItemRows } from "./item-rows";
import { StatusFilterChips } from "./status-filter-chips";

interface ItemListBoxProps<Item extends ItemSummary> {
  variant: "issue" | "pr";
  repo: RepositoryView;
  choices: FilterChoices;
  statuses: readonly ItemStatus[];
  /**
   * Gets the whole new choice of statuses, which replaces the former one.
   */
  onStatuses: (statuses: ItemStatus[]) => void;
  /** Undefined as long as nothing is known. */
  shown: ShownItems<Item> | undefined;
  /**
   * Somebody has changed the filters; the statuses that a list begins with do not count. It
   * decides between the words for no match and those for nothing open.
   */
  isFiltered: boolean;
  /** How far the relays were read that know what there is. */
  reading: Reading;
  /**
   * Behind both retry buttons: the one in the head and the one below the reason for an empty list.
   */
  askAgain: () => void;
  /**
   * Said only when nothing is left out by filters and the relays' answers leave no doubt;
   * otherwise wordsForNone has words of its own.
   */
  empty: { readonly title: string; readonly hint: string };
  /** At the end of the head. */
  action?: ReactNode;
  /** Draws one of them; the same function as long as nothing but the items changes. */
  children: (item: Item) => ReactNode;
}

/**
 * The satisfies clause checks each label against AttributionItem while as const keeps the exact
 * texts, so that label can be handed to the banner without a cast. A new variant needs all of
 * these words.
 */
const WORDS = {
  issue: {
    name: "issue",
    list: "Issues",
    label: "issue",
    suffix: "/issues",
    none: "No issues match your filters",
    noneOpen: "No open issues",
  },
  pr: {
    name: "pull request",
    list: "Pull requests",
    label: "pull request or patch",
    suffix: "/prs",
    none: "No PRs match your filters",
    noneOpen: "No open PRs",
  },
} as const satisfies Record<string, { label: AttributionItem; [text: string]: string }>;

/** Why no item shows. Some may be known that the filters leave out, be it only those that the list begins with. */
function wordsForNone(
  { variant, isFiltered, reading, empty }: Omit<ItemListBoxProps<ItemSummary>, "children" | "shown">,
  isLeftOut: boolean,
): { title: string; hint?: string } {
  // The cases are tried in order, and items left out by filters come first. With three closed
  // issues, none open and the filters untouched, the title is "No open issues"; once somebody has
  // changed a filter, it is "No issues match your filters".
  const { name, none, noneOpen } = WORDS[variant];
  if (isLeftOut)
    return {
      title: isFiltered ? none : noneOpen,
      hint: mayLackSome(reading)
        ? "Not all of the repository's relays answered"
        : "Try adjusting your filters",
    };
  // With no answer at all it cannot be said that there are no items, only that nobody was heard.
  if (reading === "unread") return { title: "None of the repository's relays answered" };
  // While still loading this would fall through to the words for an empty list, but the box draws
  // placeholders then and does not use them.
  return reading === "partly" ? { title: `No ${name}s on the relays that answered` } : empty;
}

/**
 * Keys for the placeholder rows; their number is also how many are drawn.
 */
const PLACES = ["first", "second", "third", "fourth", "fifth"];

/** The list itself, and below it what was sent to other maintainers' copies of the repository. */
export function ItemListBox<Item extends ItemSummary>(props: ItemListBoxProps<Item>) {
  const {
    variant,
    repo,
    choices,
    statuses,
    onStatuses,
    shown,
    isFiltered,
    reading,
    askAgain,
    action,
    children,
  } = props;
  const words = WORDS[variant];
  const outside = shown?.outsideFilters ?? 0;
  const unconfirmed = shown?.unconfirmed ?? [];
  // Counted before filtering, so it tells whether there is something to be left out. Items sent to
  // other copies do not count here, as they have a box of their own below.
  const hasOthers = Object.values(choices.counts).some((count) => count > 0);
  // As long as shown is undefined nothing can be said to be left out, whatever the filters are.
  const { title, hint } = wordsForNone(props, shown !== undefined && (isFiltered || hasOthers));
  // Each letter that somebody types draws the box anew before there are other results.
  const accepted = shown?.accepted;
  // Holds as long as the accepted array and the row function are the same objects; words comes
  // from a constant and changes with the variant only. Undefined accepted items give no rows.
  const rows = useMemo(
    () => accepted && <ItemRows label={words.list} items={accepted} showRow={children} />,
    [accepted, words, children],
  );
  // The head offers a retry beside rows only if no relay answered, whereas an empty list offers it
  // whenever some may be lacking. The second box depends on neither: it appears even when nothing
  // was accepted, and then stands below the reason for the empty list.
  return (
    <div className="space-y-3">
      {outside > 0 && (
        <p role="status" className="text-sm text-muted">
          Showing {outside} {words.name}
          {outside !== 1 && "s"} outside your current filters.
        </p>
      )}
      <div className="overflow-clip rounded-lg border bg-surface">
        <div className="flex min-h-12 flex-wrap items-center gap-1.5 border-b bg-raised/50 px-3 py-2">
          <StatusFilterChips
            variant={variant}
            counts={choices.counts}
            isCounted={shown !== undefined}
            secondaryCounts={choices.unconfirmedCounts}
            selected={statuses}
            onChange={onStatuses}
          />
          <span className="ml-auto flex items-center gap-3">
            {shown && reading === "loading" && (
              <span role="status" className="flex items-center gap-1.5 text-sm text-muted">
                <LoaderCircle aria-hidden className="size-4 animate-spin" />
                Loading…
              </span>
            )}
            {shown && shown.accepted.length > 0 && reading === "unread" && (
              <span role="status" className="flex items-center gap-2 text-sm text-muted">
                There may be more
                <Button variant="outline" size="sm" onClick={askAgain}>
                  Retry now
                </Button>
              </span>
            )}
            {action}
          </span>
        </div>
        {shown && shown.accepted.length > 0 ? (
          rows
        ) : reading === "loading" ? (
          PLACES.map((place) => <ListRowSkeleton key={place} />)
        ) : (
          <div className="space-y-3 px-4 py-14 text-center">
            <div>
              <p className="font-medium">{title}</p>
              {hint && <p className="text-sm text-muted">{hint}</p>}
            </div>
            {mayLackSome(reading) && (
              <Button variant="outline" onClick={askAgain}>
                Retry now
              </Button>
            )}
          </div>
        )}
      </div>
      {unconfirmed.length > 0 && (
        <div className="overflow-clip rounded-lg border border-warning/40 bg-surface">
          <RepoMismatchBanner
            repo={repo}
            repoCoords={unconfirmed.flatMap(({ repoCoords }) => repoCoords)}
            itemLabel={words.label}
            pageSuffix={words.suffix}
            count={unconfirmed.length}
            className="rounded-none border-0 border-b"
          />
          <ItemRows
            label={`${words.list} sent to other repositories`}
            items={unconfirmed}
            showRow={children}
          />
        </div>
      )}
    </div>
  );
}
