/*
 * Draws a button that names the shown branch, tag or commit, and a popover in which people search
 * for another and pick it. The button works from a summary of how the ref stands to the signed
 * state, the list from the full verification. A click on a row and Enter in the search field both
 * end in `choose`, which hands the link name to `onRefChange` and then closes the popover. The two
 * components share the ref to the search field: the outer one focuses it on opening, the inner one
 * attaches it and steers the arrow keys by it.
 */
import { ChevronDown, GitBranch, Search, Tag } from "lucide-react";
import {
  type KeyboardEvent,
  type RefObject,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { shortCommitId } from "@/git/objects/commit-ids";
import type { ExplorerSource } from "@/git/pool/pool-state";
import { urlHostname } from "@/lib/url-text";
import { sortByVersion } from "@/lib/version-order";
import { useRepoState } from "@/repo/repo-context";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Input } from "@/ui/controls/input";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";
import { belongsToInputMethod } from "@/ui/input-method";
import { useMobilePopoverPlacement } from "@/ui/mobile-layout";
import { Name } from "@/ui/name";
import { useGrowingCount } from "@/ui/use-growing-count";
import { isManualSource } from "../explorer-source";
import type { GitPage } from "../git-page-frame";
import { AheadIcon } from "../servers/server-icons";
import { findDefaultBranch, fullRefName } from "./ref-list";
import { CompactRefRow } from "./ref-row";
import { type RefWithStatus, sourceWithRef } from "./ref-verification";
import { RefStatusIcon } from "./ref-verification-mark";
import { StateDiscrepancySummary } from "./refs-not-as-signed-list";
import { ServersOfRefs } from "./servers-with-ref";
import { StateStatusPopover } from "./state-status-popover";
import { useRefSummary, useRefVerification } from "./use-ref-verification";
import { placeLabel, type ShownPlace } from "./use-shown-ref";

/** A list this short is read faster than it is searched. */
const MOST_WITHOUT_SEARCH = 8;
/**
 * One budget for both lists together: branches use it up first, and tags get what is left.
 */
const ROWS = { first: 30, step: 60 };

/** Picks the branch or tag that a page shows, and tells how it stands to the signed state. */
export function RefSelector({
  page,
  place,
  loading,
  onRefChange,
}: {
  page: GitPage;
  place: ShownPlace | undefined;
  /**
   * Holds back "Choose a ref" while there is no place yet, so that the prompt doesn't flash up
   * before the page knows its ref.
   */
  loading: boolean;
  /** Shows another ref, by its `linkName`, from another source when one is given. */
  onRefChange: (linkName: string, source?: ExplorerSource) => void;
}) {
  const { selectedSource, stateBehindGit } = page;
  const [open, setOpen] = useState(false);
  // Null while the list is too short to have a search field, so each use has to allow for that.
  const searchField = useRef<HTMLInputElement>(null);
  const { triggerRef, popoverStyle, avoidCollisions } = useMobilePopoverPlacement({ open, margin: 8 });
  // `status` is about the shown ref, `mismatchCount` about the refs as a whole. Where the shown
  // ref has no mark of its own to give, the button can still warn that others differ.
  const { effectiveSource, mismatchCount, status } = useRefSummary(page, place?.ref);
  const isManual = isManualSource(selectedSource);
  // Somebody who picked a source by hand sees the info colour instead of the warning, even when
  // refs differ.
  const needsAttention = (mismatchCount > 0 || stateBehindGit) && !isManual;
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button
          ref={triggerRef}
          variant="outline"
          className={mergeClassNames(
            "max-w-72 min-w-0 shrink lg:max-w-96",
            needsAttention && "border-warning bg-warning-soft hover:bg-warning-soft",
            isManual && "border-info bg-info-soft hover:bg-info-soft",
          )}
        >
          <span className="sr-only">Branch or tag:</span>
          {effectiveSource !== "nostr" && (
            // It takes what the name leaves.
            <span className="min-w-8 flex-1 truncate text-muted max-md:hidden">
              {urlHostname(effectiveSource)} /
            </span>
          )}
          {place?.ref?.isTag ? <Tag aria-hidden /> : <GitBranch aria-hidden />}
          {!place && !loading && <span className="truncate text-muted">Choose a ref</span>}
          {place && (
            <Name className="font-mono text-xs">
              {place.linkName === place.commitId ? shortCommitId(place.commitId) : placeLabel(place)}
            </Name>
          )}
          {status !== "loading" && status !== "no-state" && status !== "not-on-server" ? (
            <RefStatusIcon status={status} />
          ) : (
            mismatchCount > 0 && !isManual && <AheadIcon aria-hidden className="text-warning" />
          )}
          <ChevronDown
            aria-hidden
            className={mergeClassNames("transition-transform", open && "rotate-180")}
          />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        align="start"
        sideOffset={6}
        avoidCollisions={avoidCollisions}
        style={popoverStyle}
        aria-label="Branches and tags"
        className="flex max-h-[min(70dvh,34rem)] w-105 flex-col p-0"
        onOpenAutoFocus={(event) => {
          if (!searchField.current) return; // a short list has none, and its first button takes the focus
          // Without this, the popover's own choice of focus would win over the search field.
          event.preventDefault();
          searchField.current.focus();
        }}
      >
        <RefChoices
          page={page}
          place={place}
          searchField={searchField}
          onRefChange={onRefChange}
          onChosen={() => setOpen(false)}
        />
      </PopoverContent>
    </Popover>
  );
}

/** All branches and tags, to search and to choose from. */
function RefChoices({
  page,
  place,
  searchField,
  onRefChange,
  onChosen,
}: {
  page: GitPage;
  place: ShownPlace | undefined;
  searchField: RefObject<HTMLInputElement | null>;
  /**
   * Without a source, the page is asked for another ref only; with one, for both at once.
   */
  onRefChange: (linkName: string, source?: ExplorerSource) => void;
  onChosen: () => void;
}) {
  const { pool, poolState, selectedSource, stateBehindGit } = page;
  const { repoState, stateReading } = useRepoState();
  const [query, setQuery] = useState("");
  const verified = useRefVerification(page, place?.ref);
  const { effectiveSource, mismatchCount, branches, servers } = verified;
  // Keeps one array for as long as the verified tags are the same; a new one at each render would
  // make the filter below run again each time.
  const tags = useMemo(() => sortByVersion(verified.tags), [verified.tags]);
  const wanted = query.toLowerCase();
  // Matches any part of the name, whatever its case: "FIX" finds "hotfix/login". An empty query
  // hands back the very same arrays, without a copy.
  const [shownBranches, shownTags] = useMemo(() => {
    const matches = ({ name }: RefWithStatus) => name.toLowerCase().includes(wanted);
    return wanted === "" ? [branches, tags] : [branches.filter(matches), tags.filter(matches)];
  }, [branches, tags, wanted]);
  // What Enter opens from the search field.
  const found = wanted === "" ? [] : [...shownBranches, ...shownTags];
  // An exact name wins over an earlier partial match: with branches "domain" and "main", typing
  // "main" means the second. Failing that, it is the first match, and branches stand before tags.
  const meant = found.find(({ name }) => name.toLowerCase() === wanted) ?? found[0];
  const drawn = useGrowingCount(shownBranches.length + shownTags.length, wanted, ROWS);

  // A ref that the shown server lacks could not be opened there, so the choice also moves to a
  // source that has it. In all other cases the source stays as it is.
  const choose = (ref: RefWithStatus) => {
    onRefChange(
      ref.linkName,
      ref.status === "not-on-server" ? sourceWithRef(ref, selectedSource, servers) : undefined,
    );
    onChosen();
  };
  // The rows of a long list are drawn anew only when they change: they keep one function for good.
  const latestChoose = useRef(choose);
  // Has no dependency list on purpose: it runs after every render, so a click reaches the `choose`
  // that knows the current source and servers. A layout effect does so before the browser paints.
  useLayoutEffect(() => {
    latestChoose.current = choose;
  });
  // Never changes, which lets the memoized rows skip a render when only the query or the focus is
  // different.
  const onSelect = useCallback((ref: RefWithStatus) => latestChoose.current(ref), []);

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // While an input method composes text, Enter and the arrows belong to it and must not choose a
    // ref or move the focus.
    if (belongsToInputMethod(event.nativeEvent)) return;
    // Only for the search field: on a focused row, Enter already clicks that button, and choosing
    // here too would open `meant` instead of it.
    if (event.key === "Enter" && event.target === searchField.current && meant) choose(meant);
    if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
    event.preventDefault();
    // Finds the rows by the `aria-pressed` that `CompactRefRow` sets, in the order on the page, so
    // branches lead on to tags. Rows not drawn yet aren't among them.
    const rows = Array.from(event.currentTarget.querySelectorAll<HTMLElement>("[aria-pressed]"));
    // No focused row counts as -1. From the search field, down gives 0, the first row, and up
    // gives -2, which stays in the field. Up from row 0 gives -1 and returns to the field. Past
    // the last row there is no element, and the focus stays.
    const next = rows.findIndex((row) => row.matches(":focus")) + (event.key === "ArrowDown" ? 1 : -1);
    (next < 0 ? searchField.current : rows[next])?.focus();
  };

  const currentName = place?.ref && fullRefName(place.ref);
  // Compared by full name, since a branch and a tag may share a short one. It has to be the object
  // from the verified list, because the rows test it with `===`.
  const current = verified.refs.find((ref) => fullRefName(ref) === currentName);
  const defaultBranch = findDefaultBranch(poolState);
  const needsAttention = (mismatchCount > 0 || stateBehindGit) && !isManualSource(selectedSource);

  // When the default branch is unknown or has no ref, only the source changes and the page keeps
  // its ref.
  const showDefaultBranch = (source: ExplorerSource) =>
    defaultBranch ? onRefChange(defaultBranch.linkName, source) : page.onSourceChange(source);

  // `most` falls below zero for tags once branches use up the budget. With 50 branches and 30 rows
  // to draw it is -20, and a bare `slice(0, -20)` would draw all but the last 20 tags, not none.
  const rows = (list: readonly RefWithStatus[], most: number) =>
    list
      .slice(0, Math.max(most, 0))
      .map((ref) => (
        <CompactRefRow
          key={fullRefName(ref)}
          item={ref}
          pool={pool}
          isSelected={ref === current}
          isMeant={ref === meant}
          onSelect={onSelect}
        />
      ));

  return (
    <>
      <div className="border-b p-1">
        <StateStatusPopover
          page={page}
          verified={verified}
          currentRef={current && { fullName: fullRefName(current), isDefault: current.isDefault }}
          onSelectSource={page.onSourceChange}
          onRefRevertToDefault={showDefaultBranch}
        />
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: arrows lead from one control in it to the next */}
      <div className="min-h-0 flex-1 overflow-y-auto p-2" onKeyDown={onKeyDown}>
        {needsAttention && repoState !== undefined && stateReading !== "loading" && (
          <StateDiscrepancySummary
            page={page}
            refs={verified.refs}
            sourceIsNostr={effectiveSource === "nostr"}
          />
        )}
        {branches.length + tags.length > MOST_WITHOUT_SEARCH && (
          <div className="relative mb-2">
            <Search
              aria-hidden
              className="pointer-events-none absolute top-1/2 left-2.5 size-4 -translate-y-1/2 text-muted"
            />
            <Input
              ref={searchField}
              type="search"
              aria-label="Find a branch or tag"
              placeholder="Find a branch or tag…"
              value={query}
              onChange={(event) => setQuery(event.target.value)}
              className="pl-8"
            />
          </div>
        )}
        {wanted !== "" && shownBranches.length + shownTags.length === 0 && (
          <p className="px-2 py-4 text-center text-sm text-muted">No refs matching "{query}"</p>
        )}
        <ServersOfRefs servers={servers}>
          {shownBranches.length > 0 && (
            <section className="mb-2 border-b pb-2">
              <h3 className="px-2 py-1 text-xs font-medium text-muted">Branches ({shownBranches.length})</h3>
              {rows(shownBranches, drawn)}
            </section>
          )}
          <section>
            <h3 className="px-2 py-1 text-xs font-medium text-muted">Tags ({shownTags.length})</h3>
            {rows(shownTags, drawn - shownBranches.length)}
          </section>
        </ServersOfRefs>
      </div>
    </>
  );
}
