/*
 * Draws the rows of a list and makes the paths they lead to. ItemRows cuts the items into parts of
 * a few rows and hands each to ListPart with its text and reckoned height, and the rows of a part
 * are made only when ListPart asks for them. Each page supplies the function that draws one row,
 * which can use ItemRow with its own icon and badges. ItemRow puts the title, the last activity,
 * the author and the counts together, and adds a check where the item belongs to another
 * repository.
 */
import { MessageSquare, Users, Zap } from "lucide-react";
import { type ReactNode, useMemo } from "react";
import { Link } from "react-router";
import { coordinatesBelongToRepo } from "@/events/authority/repository-coordinates";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { ItemSummary } from "@/events/threads/current-item-state";
import { UserAvatar } from "@/identity/people/user-avatar";
import { UserName } from "@/identity/people/user-link";
import { countedText, formatCompactNumber } from "@/lib/number-text";
import { slicesOf } from "@/lib/slices";
import { toNevent } from "@/links/event-reference";
import type { AttributionItem } from "@/repo/attribution/addressed-maintainers";
import { AttributionCheckPopover } from "@/repo/attribution/attribution-warnings";
import { LabelBadges } from "@/ui/label-badge";
import { ListPart } from "@/ui/list-part";
import { nameText } from "@/ui/name";
import { useRelativeTime } from "@/ui/ticking-time";

export function itemPath(basePath: string, page: "issues" | "prs", id: string, repo: RepositoryView): string {
  // The first relay goes into the address as a hint where to find the event; with no relays the
  // slice is empty and the link carries none. Each further relay would make the address longer.
  return `${basePath}/${page}/${toNevent(id, repo.relays.slice(0, 1))}`;
}

interface ItemRowProps {
  item: ItemSummary;
  path: string;
  repo: RepositoryView;
  itemLabel: AttributionItem;
  icon: ReactNode;
  /** Beside the title. */
  badges?: ReactNode;
}

/** One item of a list: what it is about, who began it and how much was said. */
export function ItemRow({ item, path, repo, itemLabel, icon, badges }: ItemRowProps) {
  const { id, pubkey, currentSubject, labels, lastActivityAt, commentCount, zapTotal, participants } = item;
  // The same test by which filterItems parts accepted items from unconfirmed ones.
  const isElsewhere = !coordinatesBelongToRepo(item.repoCoords, repo);
  // The title's link is stretched over the whole row by its after element, for which the row must
  // be positioned. The avatar and the attribution check are raised above it, or a click on them
  // would open the item. The suffix is cut at the last slash but one: "/r/issues/nevent1q" has
  // slashes at 0, 2 and 9, the search from 8 backwards finds 2, and "/issues/nevent1q" is left.
  return (
    <li className="relative flex flex-wrap items-start gap-x-3 gap-y-1 border-t px-4 py-2.5 first:border-t-0 hover:bg-raised/60">
      <span className="mt-0.5">{icon}</span>
      <div className="min-w-0 flex-1 basis-40">
        <div className="flex min-w-0 flex-wrap items-center gap-x-2 gap-y-1">
          <Link
            to={path}
            dir="auto"
            className="min-w-0 font-medium wrap-anywhere after:absolute after:inset-0 hover:text-accent max-md:line-clamp-2 md:truncate"
          >
            {nameText(currentSubject)}
          </Link>
          {badges}
          <LabelBadges labels={labels} />
        </div>
        <div className="flex flex-wrap items-center gap-x-1.5 text-sm text-muted">
          <span className="font-mono text-xs whitespace-nowrap">#{id.slice(0, 8)}</span>
          <LastActivity at={lastActivityAt} />
          <span aria-hidden className="max-sm:hidden">
            ·
          </span>
          <span className="flex min-w-0 items-center gap-1.5">
            <UserAvatar pubkey={pubkey} size="xs" className="relative z-10" />
            <UserName pubkey={pubkey} className="truncate" />
          </span>
        </div>
      </div>
      <ItemCounts comments={commentCount} sats={zapTotal} people={participants.length} />
      {isElsewhere && (
        <span className="relative z-10">
          <AttributionCheckPopover
            repo={repo}
            repoCoords={item.repoCoords}
            itemLabel={itemLabel}
            pageSuffix={path.slice(path.lastIndexOf("/", path.lastIndexOf("/") - 1))}
          />
        </span>
      )}
    </li>
  );
}

/** Nothing for what is dated so far ahead that its time says nothing. */
function LastActivity({ at }: { at: number }) {
  const time = useRelativeTime(at, 60_000);
  // The dot goes with the text, so no separator stands before nothing. The hook has to run before
  // this return, as hooks must be called in the same order each time.
  if (!time) return null;
  return (
    <>
      <span aria-hidden className="max-sm:hidden">
        ·
      </span>
      <span>active {time}</span>
    </>
  );
}

function ItemCounts({ comments, sats, people }: { comments: number; sats: number; people: number }) {
  // Comments and sats show from one on, participants only from two. With 1 comment, 0 sats and 1
  // participant the row shows the comment count alone. Each name holds the exact number and its
  // unit, which keeps the keys apart even when the numbers are equal.
  const counts = [
    {
      icon: MessageSquare,
      shown: comments > 0,
      text: String(comments),
      name: countedText(comments, "comment"),
    },
    { icon: Zap, shown: sats > 0, text: formatCompactNumber(sats), name: `${sats} sats` },
    { icon: Users, shown: people > 1, text: String(people), name: `${people} participants` },
  ];
  // The short number is hidden from screen readers, which get the full name instead; the same name
  // is the tooltip.
  return (
    <span className="mt-0.5 flex shrink-0 gap-3 text-sm text-muted tabular-nums max-sm:flex-col max-sm:items-end max-sm:gap-1 sm:items-center">
      {counts.map(
        ({ icon: Icon, shown, text, name }) =>
          shown && (
            <span key={name} title={name} className="inline-flex items-center gap-1">
              <Icon aria-hidden className="size-3.5" />
              <span aria-hidden>{text}</span>
              <span className="sr-only">{name}</span>
            </span>
          ),
      )}
    </span>
  );
}

/**
 * Rows are drawn or left out by the part. Of 23 items two parts have ten rows and the last has
 * three.
 */
const ROWS_IN_PART = 10;
/**
 * Reckoned height of one row, from which a part's height follows: 630 for ten rows, 189 for three.
 * A change to the padding or text size of ItemRow has to be followed here.
 */
const ROW_HEIGHT = 63;

interface ItemRowsProps<Item extends ItemSummary> {
  label: string;
  items: readonly Item[];
  /**
   * Must return an element with a key, since the result goes straight into a list. It is called by
   * map, which also passes the position and the array, so a second parameter would receive those.
   */
  showRow: (item: Item) => ReactNode;
}

/** All rows of a list, of which there may be thousands. */
export function ItemRows<Item extends ItemSummary>({ label, items, showRow }: ItemRowsProps<Item>) {
  // The same items give the same parts, so drawing the list again does not cut it anew.
  const parts = useMemo(() => slicesOf(items, ROWS_IN_PART), [items]);
  // The text has one subject to a line, and whitespace-pre keeps these breaks, so its lines answer
  // to the rows. As parts are keyed by position, an item added at the top moves the last row of
  // each full part into the next one.
  return (
    <section aria-label={label} className="divide-y">
      {parts.map((part, position) => (
        <ListPart
          // biome-ignore lint/suspicious/noArrayIndexKey: a part is a place in the list
          key={position}
          text={part.map(({ currentSubject }) => currentSubject).join("\n")}
          height={part.length * ROW_HEIGHT}
          rowHeight={ROW_HEIGHT}
          className="px-4 whitespace-pre"
          restsBeyond={600}
        >
          {() => <ul>{part.map(showRow)}</ul>}
        </ListPart>
      ))}
    </section>
  );
}
