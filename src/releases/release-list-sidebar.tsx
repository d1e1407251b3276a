/*
 * Gives two ways to jump within the release list, a dropdown menu and a sticky index, both of
 * which are rendered while CSS shows one of them by screen width. Both take their entries from
 * useReleaseLinks, so they agree on titles, targets and the active entry. A click marks the
 * release active through the shared position, and the card is scrolled to and focused in the next
 * frame. In the other direction, scrolling the page changes activeId, and ReleaseIndex then keeps
 * that entry in view.
 */
import { ChevronDown, ListPlus } from "lucide-react";
import { type ComponentProps, useEffect, useRef } from "react";
import { Link, useLocation } from "react-router";
import type { SoftwareApplication, SoftwareRelease } from "@/events/software/software-records";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "@/ui/controls/dropdown-menu";
import { Name, nameText } from "@/ui/name";
import { type ReleaseListPosition, releaseAnchorId } from "./release-list-position";
import { releaseTitle } from "./release-versions";

interface ReleaseListSidebarProps {
  position: ReleaseListPosition;
  applicationByCoordinate: ReadonlyMap<string, SoftwareApplication>;
}

/** Leads to each release of the list: beside it, and on narrow screens from a menu above it. */
export function ReleaseListSidebar(props: ReleaseListSidebarProps) {
  return (
    <>
      <ReleaseMenu {...props} />
      <ReleaseIndex {...props} />
    </>
  );
}

function useReleaseLinks({ position, applicationByCoordinate }: ReleaseListSidebarProps) {
  // The query is carried into each link because it holds the chosen application. A target with
  // only a hash would drop it, and the list would go back to all applications.
  const { search } = useLocation();
  return position.shown.map((release) => ({
    id: release.event.id,
    title: releaseTitle(
      release,
      applicationByCoordinate.get(release.applicationCoordinate),
      applicationByCoordinate.size > 1,
    ),
    link: {
      to: { search, hash: `#${releaseAnchorId(release)}` },
      "aria-current": release.event.id === position.activeId ? "location" : undefined,
      // The entry is marked at once, without waiting for a scroll event. The jump waits for the
      // next frame, after the link's own navigation has begun, and it happens even if the address
      // already has this hash.
      onClick: () => {
        position.markActive(release.event.id);
        requestAnimationFrame(() => bringToTop(release));
      },
    } satisfies ComponentProps<typeof Link>,
  }));
}

/**
 * Does nothing when the card isn't in the document. The focus follows the scroll and must not
 * scroll by itself, or it could undo the alignment to the top.
 */
function bringToTop(release: SoftwareRelease): void {
  const card = document.getElementById(releaseAnchorId(release));
  card?.scrollIntoView({ block: "start" });
  card?.focus({ preventScroll: true });
}

function ReleaseMenu(props: ReleaseListSidebarProps) {
  const { hasMore, showMore } = props.position;
  const links = useReleaseLinks(props);
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="outline" className="self-start lg:hidden">
          Jump to release
          <ChevronDown aria-hidden />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent
        align="start"
        className="max-w-80"
        // The chosen card has the focus.
        onCloseAutoFocus={(event) => {
          // Closing the menu would normally give the focus back to its button, taking it from the
          // card just jumped to. If nothing holds the focus, as after closing without a choice,
          // the body is the active element and the default goes ahead.
          if (document.activeElement !== document.body) event.preventDefault();
        }}
      >
        {links.map(({ id, title, link }) => (
          <DropdownMenuItem key={id} asChild>
            <Link {...link} className="aria-[current]:font-medium aria-[current]:text-accent">
              <Name>{title}</Name>
            </Link>
          </DropdownMenuItem>
        ))}
        {hasMore && (
          <DropdownMenuItem
            onSelect={(event) => {
              // Keeps the menu open, so that the added releases appear in it and can be chosen
              // right away.
              event.preventDefault();
              showMore();
            }}
          >
            Load more releases
          </DropdownMenuItem>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

function ReleaseIndex(props: ReleaseListSidebarProps) {
  const { activeId, hasMore, showMore } = props.position;
  const links = useReleaseLinks(props);
  const list = useRef<HTMLUListElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the active entry is found by its mark
  useEffect(() => {
    // aria-current is set on the active link alone, so it serves as the mark to search for.
    const entry = list.current?.querySelector("[aria-current]");
    if (!list.current || !entry) return;
    const [seen, place] = [list.current.getBoundingClientRect(), entry.getBoundingClientRect()];
    // Moves the list by just the part that is cut off: an entry ending at 530 in a list ending at
    // 500 scrolls it by 30, and one fully in view changes nothing. Only the list's own scrollTop
    // is touched, because scrolling the page here would change which release is being read. While
    // the index is hidden all rectangles are zero and neither case applies.
    if (place.top < seen.top) list.current.scrollTop += place.top - seen.top;
    else if (place.bottom > seen.bottom) list.current.scrollTop += place.bottom - seen.bottom;
  }, [activeId]);
  return (
    <nav
      aria-labelledby="release-list-title"
      className="sticky top-18 flex max-h-[calc(100dvh-6rem)] flex-col self-start max-lg:hidden"
    >
      <h2 id="release-list-title" className="mb-1 px-2 text-xs font-medium text-muted">
        Release list
      </h2>
      <ul ref={list} className="min-h-0 overflow-y-auto overscroll-contain">
        {links.map(({ id, title, link }) => (
          <li key={id}>
            <Link
              {...link}
              className={mergeClassNames(
                "block truncate rounded-md border-l-2 border-transparent px-2 py-1 text-sm text-muted hover:bg-raised hover:text-ink focus-visible:-outline-offset-2",
                id === activeId && "bg-accent-soft font-medium text-accent hover:text-accent",
              )}
            >
              {nameText(title)}
            </Link>
          </li>
        ))}
      </ul>
      {hasMore && (
        <Button
          variant="ghost"
          size="icon"
          aria-label="Load more releases"
          title="Load more releases"
          onClick={showMore}
        >
          <ListPlus aria-hidden />
        </Button>
      )}
    </nav>
  );
}
