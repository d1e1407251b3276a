/*
 * A search field that finds files and folders by a part of their path and lists them in a popover.
 * Listing and query together give the results, and a picked result goes through the open hook to
 * its address. The focus stays in the input all the time and governs the rest: gaining it opens
 * the finder and asks for the full tree, losing it closes the finder and clears the query. The
 * list itself is walked by a highlight that is kept as state, not by moving the focus.
 */
import { File, Folder, LoaderCircle, Search } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useEffect, useId, useMemo, useRef, useState } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { formatCount } from "@/lib/number-text";
import { mergeClassNames } from "@/ui/class-names";
import { FIELD_CLASSES } from "@/ui/controls/input";
import { Popover, PopoverAnchor, PopoverContent } from "@/ui/controls/popover";
import { belongsToInputMethod } from "@/ui/input-method";
import { useIsMobile } from "@/ui/mobile-layout";
import { inWrittenOrder } from "@/ui/source-text/written-order";
import { FILE_FINDER_RESULT_LIMIT, type FileSearch, searchFiles, splitAtMatches } from "./search-files";
import type { TreeListingEntry } from "./tree-listing";
import type { FullTreeListing } from "./use-full-tree-listing";
import { useOpenEntry } from "./use-open-entry";

/** Finds any file or folder of the shown commit by a part of its path. Give it the ref as its key. */
export function GoToFileFinder({
  fullFileTree,
  currentRef,
  treeUrl,
  pulling,
  pool,
  compact = false,
}: {
  fullFileTree: FullTreeListing;
  currentRef: string;
  treeUrl: (ref: string, path?: string) => string;
  /** There may be nothing to read the files from yet. */
  pulling: boolean;
  pool: GitServerPool | undefined;
  /** Shows an icon until it is used. */
  compact?: boolean;
}) {
  const { listing, status, triggerFetch } = fullFileTree;
  // Tells "nothing to search yet" from "nothing matches". The note about no matches waits until
  // there are entries or the tree has been read, so it doesn't appear too early.
  const isEmpty = listing.entries.length === 0;
  const isMobile = useIsMobile();
  const input = useRef<HTMLInputElement>(null);
  const listId = useId();
  const [open, setOpen] = useState(false);
  const [query, setQuery] = useState("");

  // Memoised for more than speed: found stays the same object until listing or query changes, and
  // the highlight below relies on that identity.
  const found = useMemo(() => searchFiles(listing, query), [listing, query]);
  // Keeps the index together with the results it was chosen in.
  const [highlight, setHighlight] = useState({ found, index: 0 });
  // An index that belongs to older results counts as 0. With row 5 highlighted, typing one more
  // letter gives a new found and so the first row, at once and without an effect to reset it.
  const highlighted = highlight.found === found ? highlight.index : 0;

  const hasQuery = query.trim() !== "";
  // Blanks alone don't open the list, though the field is already wide by then.
  const listOpen = open && hasQuery;
  // Pulling blocks the field only while there are no entries; once some are listed, they can be
  // searched during a pull.
  const disabled = currentRef === "" || (pulling && isEmpty);
  // In this form just the icon is visible. The input is still there, only transparent, so a press
  // on the label focuses it and the field grows.
  const small = (compact || isMobile) && !open;

  // Without the focus the finder closes.
  const end = () => input.current?.blur();
  const opening = useOpenEntry(pool, end);
  // Reached when the input loses the focus and when the popover wants to close. Clearing the query
  // makes the next use start afresh.
  const close = () => {
    setOpen(false);
    setQuery("");
    opening.leave();
  };
  // Shared by Enter and by a click on a row, so that both open an entry in the same way.
  const pick = (entry: TreeListingEntry) => opening.open(entry, treeUrl(currentRef, entry.path));
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes a word, Enter accepts the word and the arrows choose among
    // its suggestions. They must not pick a file or move the highlight.
    if (belongsToInputMethod(event.nativeEvent)) return;
    if (event.key === "Escape") end();
    else if (event.key === "ArrowDown" || event.key === "ArrowUp") {
      // Without this the arrows would also move the text cursor to the start or the end of the
      // query.
      event.preventDefault();
      const next = highlighted + (event.key === "ArrowDown" ? 1 : -1);
      // Stops at both ends instead of wrapping round: with 100 results the index stays within 0
      // and 99. With none, the upper bound is -1, and the outer Math.max brings it back to 0.
      setHighlight({ found, index: Math.max(0, Math.min(next, found.results.length - 1)) });
    } else if (event.key === "Enter") {
      const entry = found.results[highlighted];
      // With no result to pick, Enter keeps its usual effect.
      if (!entry) return;
      event.preventDefault();
      pick(entry);
    }
  };

  // Whether the list is open follows from focus and query alone, so the popover's wish to open is
  // ignored and only its wish to close is heard. As the focus never enters the list,
  // aria-activedescendant tells screen readers which row is highlighted, by the id that
  // FinderResults gives it.
  return (
    <Popover open={listOpen} onOpenChange={(wanted) => !wanted && close()}>
      <PopoverAnchor asChild>
        <label
          className={mergeClassNames(
            "group relative flex shrink-0 cursor-text items-center max-sm:ml-auto",
            small ? "touch-target size-7 cursor-pointer" : open ? "w-48" : "w-32",
            disabled && "pointer-events-none opacity-50",
          )}
        >
          <Search
            aria-hidden
            className={mergeClassNames(
              "pointer-events-none absolute size-4 text-muted",
              small ? "left-1.5 group-hover:text-ink" : "left-2",
            )}
          />
          <input
            ref={input}
            role="combobox"
            aria-label="Go to file"
            aria-expanded={listOpen}
            aria-controls={listId}
            aria-autocomplete="list"
            aria-activedescendant={listOpen && found.total > 0 ? `${listId}-${highlighted}` : undefined}
            placeholder="Go to file…"
            autoComplete="off"
            spellCheck={false}
            disabled={disabled}
            value={query}
            onChange={({ target }) => setQuery(target.value)}
            onFocus={() => {
              setOpen(true);
              // The full tree is asked for when the field is used, not when it is mounted. Until
              // it arrives, the search covers the entries that are already listed.
              triggerFetch();
            }}
            onBlur={({ target }) => {
              // Another window in front is no reason to lose the query.
              if (document.activeElement !== target) close();
            }}
            onKeyDown={onKeyDown}
            className={mergeClassNames(
              FIELD_CLASSES,
              "h-7 pr-2 pl-7.5 max-md:h-9",
              small && "opacity-0 disabled:opacity-0",
            )}
          />
          {open && hasQuery && isEmpty && status === "reading" && (
            <LoaderCircle className="absolute right-2 size-4 animate-spin text-muted" aria-hidden />
          )}
        </label>
      </PopoverAnchor>
      <PopoverContent
        align="end"
        aria-label="Files found"
        onOpenAutoFocus={(event) => event.preventDefault()}
        onCloseAutoFocus={(event) => event.preventDefault()}
        onInteractOutside={(event) => {
          // To the popover, a press on the field itself is a press outside. Without this check it
          // would close the finder and clear the query while people are still typing.
          if (event.target instanceof Node && input.current?.parentElement?.contains(event.target)) {
            event.preventDefault();
          }
        }}
        // The input keeps the focus, whatever is pressed in the list.
        onMouseDown={(event) => event.preventDefault()}
        className="max-h-(--radix-popover-content-available-height) w-[min(36rem,90vw)] overflow-y-auto p-1"
      >
        <FinderResults
          listId={listId}
          found={found}
          query={query}
          highlighted={highlighted}
          opening={opening.busyPath}
          onHighlight={(index) => setHighlight({ found, index })}
          onPick={pick}
        />
        {found.total === 0 && (!isEmpty || status === "read") && (
          <FinderNote>No files matching “{query}”</FinderNote>
        )}
        {found.total > FILE_FINDER_RESULT_LIMIT && (
          <FinderNote>
            Showing {FILE_FINDER_RESULT_LIMIT} of {found.total} — type more to narrow
          </FinderNote>
        )}
        {status === "reading" && (
          <FinderNote busy>{isEmpty ? "Loading…" : "Loading full file tree…"}</FinderNote>
        )}
        {status === "failed" && <FinderNote>Could not load the full file tree.</FinderNote>}
        {listing.isCut && (
          <FinderNote>Only the first {formatCount(listing.entries.length)} entries are searched.</FinderNote>
        )}
      </PopoverContent>
    </Popover>
  );
}

/**
 * The listbox holds nothing but the rows, in the order of the results, because the highlighted row
 * is found by its place among the children. Notes belong outside it.
 */
function FinderResults({
  listId,
  found,
  query,
  highlighted,
  opening,
  onHighlight,
  onPick,
}: {
  listId: string;
  found: FileSearch;
  query: string;
  highlighted: number;
  /** The path of the file that is being read. */
  opening: string | undefined;
  onHighlight: (index: number) => void;
  onPick: (entry: TreeListingEntry) => void;
}) {
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // "nearest" scrolls only as far as needed and leaves a visible row where it is. Without
    // results there is no such child, and nothing happens.
    list.current?.children[highlighted]?.scrollIntoView({ block: "nearest" });
  }, [highlighted]);
  return (
    <div ref={list} id={listId} role="listbox" aria-label="Files">
      {found.results.map((entry, index) => {
        // A file that is being read shows a spinner in place of its icon, so the row keeps its
        // layout.
        const busy = entry.path === opening;
        const Icon = busy ? LoaderCircle : entry.type === "directory" ? Folder : File;
        return (
          // biome-ignore lint/a11y/useKeyWithClickEvents: the input above hears the keys
          <div
            key={entry.path}
            id={`${listId}-${index}`}
            role="option"
            tabIndex={-1}
            aria-selected={index === highlighted}
            aria-busy={busy || undefined}
            // Not "enter": rows that scroll past a resting pointer are not meant.
            onPointerMove={() => index !== highlighted && onHighlight(index)}
            onClick={() => onPick(entry)}
            className="flex cursor-pointer items-start gap-2 rounded-sm px-2 py-1.5 text-sm aria-selected:bg-raised max-md:py-2.5"
          >
            <Icon
              aria-hidden
              className={mergeClassNames("mt-0.5 size-4 shrink-0 text-muted", busy && "animate-spin")}
            />
            <FinderMatchText path={entry.path} query={query} />
          </div>
        );
      })}
    </div>
  );
}

/** A path in which every place that matches stands out. */
function FinderMatchText({ path, query }: { path: string; query: string }) {
  // An odd index is a match, since the pieces start with a plain one that may be empty. For
  // "c++.h" and the query "c++" they are "", "c++" and ".h", and only the middle one is marked.
  return (
    <span className="min-w-0 text-muted">
      {splitAtMatches(path, query).map((piece, index) =>
        index % 2 === 1 ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: a piece is its place in the path
          <mark key={index} className="bg-transparent font-semibold text-ink">
            {inWrittenOrder(piece)}
          </mark>
        ) : (
          inWrittenOrder(piece)
        ),
      )}
    </span>
  );
}

/**
 * The status role lets screen readers announce loading, failure or a lack of matches while the
 * focus stays in the input.
 */
function FinderNote({ busy = false, children }: { busy?: boolean; children: ReactNode }) {
  return (
    <p role="status" className="flex items-center gap-2 px-2 py-1.5 text-sm text-muted">
      {busy && <LoaderCircle className="size-4 shrink-0 animate-spin" aria-hidden />}
      <span>{children}</span>
    </p>
  );
}
