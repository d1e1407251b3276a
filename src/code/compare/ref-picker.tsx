/*
 * Offers refs in a searchable popover and hands the pick on as the text that an address uses. The
 * caller owns the value; only the open state, the query and the number of drawn rows are kept
 * here. The menu filters the refs itself and draws the matches in portions that grow as their end
 * comes near. A picked ref is written by refSelectorValue, so that refMatchesSelection finds the
 * same ref when the value comes back as a prop.
 */
import { Check, ChevronDown, GitBranch, GitCommitHorizontal, Tag } from "lucide-react";
import { useEffect, useState } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import {
  CommandMenu,
  CommandMenuEmpty,
  CommandMenuGroup,
  CommandMenuInput,
  CommandMenuItem,
  CommandMenuList,
} from "@/ui/controls/command-menu";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";
import { Name } from "@/ui/name";
import { useNearViewport } from "@/ui/use-near-viewport";
import type { RefListItem } from "../refs/ref-list";
import { refMatchesSelection, refSelectorValue } from "./compare-refs";

interface RefPickerProps {
  /** Which side of the comparison it chooses. */
  label: "base" | "compare";
  /** As the address names it. */
  value: string;
  /**
   * The complete list, not just what is drawn: whether a short name is ambiguous depends on all
   * the other refs.
   */
  refs: readonly RefListItem[];
  defaultBranch: string | undefined;
  loading: boolean;
  /**
   * Gets a short name, a full ref name or "HEAD", and isn't called when the pick equals the
   * present value.
   */
  onChange: (value: string) => void;
}

/** Chooses one side of a comparison: HEAD, a branch or a tag. */
export function RefPicker({ label, value, refs, defaultBranch, loading, onChange }: RefPickerProps) {
  const [open, setOpen] = useState(false);
  // Undefined for HEAD and for a value that no ref matches, such as a commit id. The button then
  // shows the value as it is.
  const selected = refs.find((ref) => refMatchesSelection(ref, refs, value));
  // Tags have their own icon, other known refs and HEAD share the branch icon, and what is left,
  // such as a commit id, gets the commit icon.
  const Icon = selected?.isTag ? Tag : selected || value === "HEAD" ? GitBranch : GitCommitHorizontal;
  const choose = (chosen: string) => {
    // Closes even when the present value is picked again. The values are compared as text: with
    // "refs/heads/main" in the address, picking "main" still counts as a change.
    setOpen(false);
    if (chosen !== value) onChange(chosen);
  };
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button
          variant="outline"
          disabled={loading}
          title={selected?.name ?? value}
          // Where letters are large, the name has a line of its own.
          className="min-w-0 shrink justify-start max-sm:h-auto max-sm:min-h-11 max-sm:w-full max-sm:flex-wrap max-sm:py-1.5"
        >
          <span className="sr-only">Choose {label} ref,</span>
          <span className="font-normal text-muted">{label}:</span>
          <Icon aria-hidden className="text-muted" />
          <Name className="text-left max-sm:grow max-sm:basis-24">{selected?.name ?? value}</Name>
          <ChevronDown aria-hidden className="ml-auto text-muted" />
        </Button>
      </PopoverTrigger>
      <PopoverContent align="start" className="w-80 max-w-[calc(100vw-1rem)] p-0">
        <RefMenu value={value} refs={refs} defaultBranch={defaultBranch} onChoose={choose} />
      </PopoverContent>
    </Popover>
  );
}

/**
 * Both the text that a query is matched against and the item's value in the menu. The kind in
 * front keeps a branch and a tag of the same name apart, and lets "tag v1" find the tag v1.
 */
const searchTextOf = ({ isTag, name }: RefListItem) => `${isTag ? "tag" : "branch"} ${name}`;
/**
 * Lets HEAD be found by the word "default" as well.
 */
const HEAD_SEARCH_TEXT = "HEAD default";

const GROUPS = [
  { heading: "Branches", icon: GitBranch, holds: ({ isBranch }: RefListItem) => isBranch },
  { heading: "Tags", icon: Tag, holds: ({ isTag }: RefListItem) => isTag },
];
/** Some repositories have thousands of tags: so many are drawn at first, and again whenever their end is reached. */
const ROWS_AT_A_TIME = 60;

/**
 * The menu's own filter is off because it could see only the rows that are drawn: a ref beyond the
 * first 60 would never be found.
 */
function RefMenu({
  value,
  refs,
  defaultBranch,
  onChoose,
}: Pick<RefPickerProps, "value" | "refs" | "defaultBranch"> & { onChoose: (value: string) => void }) {
  const [query, setQuery] = useState("");
  // Each word has to occur somewhere, in any order: "fix tag" finds the tag "hotfix-2". An empty
  // query splits into one empty word, which every text includes, so all refs match; a trailing
  // space is harmless for the same reason.
  const words = query.toLowerCase().split(/\s+/);
  const matches = (text: string) => words.every((word) => text.toLowerCase().includes(word));
  const found = refs.filter((ref) => matches(searchTextOf(ref)));
  const [most, setMost] = useState(ROWS_AT_A_TIME);
  // Cut before grouping, so the limit spans both groups. If 50 branches come first and 100 tags
  // follow, the first portion has 50 branches and 10 tags.
  const drawn = found.slice(0, most);
  // Looked up among all refs, but preset in the menu only if its row is drawn, since there is no
  // item to highlight otherwise.
  const selected = refs.find((ref) => refMatchesSelection(ref, refs, value));
  return (
    <CommandMenu
      label="Branches and tags"
      shouldFilter={false}
      defaultValue={selected && drawn.includes(selected) ? searchTextOf(selected) : undefined}
    >
      <CommandMenuInput
        placeholder="Find a branch or tag…"
        value={query}
        onValueChange={(text) => {
          setQuery(text);
          // Starts again with one portion; otherwise the limit reached under the former query
          // would have as many rows drawn at once.
          setMost(ROWS_AT_A_TIME);
        }}
      />
      <CommandMenuList>
        <CommandMenuEmpty>No matching refs found.</CommandMenuEmpty>
        {matches(HEAD_SEARCH_TEXT) && (
          <CommandMenuGroup heading="Default">
            <CommandMenuItem value={HEAD_SEARCH_TEXT} onSelect={() => onChoose("HEAD")}>
              <GitBranch aria-hidden className="text-muted" />
              HEAD
              {defaultBranch && <Name className="text-muted">{defaultBranch}</Name>}
              <SelectedMark shown={value === "HEAD"} />
            </CommandMenuItem>
          </CommandMenuGroup>
        )}
        {GROUPS.map(({ heading, icon: Icon, holds }) => {
          const items = drawn.filter(holds);
          // A heading without rows would be left standing otherwise.
          if (items.length === 0) return null;
          return (
            <CommandMenuGroup key={heading} heading={heading} className="border-t first:border-t-0">
              {items.map((ref) => (
                <CommandMenuItem
                  key={ref.name}
                  value={searchTextOf(ref)}
                  onSelect={() => onChoose(refSelectorValue(ref, refs))}
                >
                  <Icon aria-hidden className="text-muted" />
                  <Name>{ref.name}</Name>
                  {ref.isDefault && <Badge variant="outline">default</Badge>}
                  <SelectedMark shown={ref === selected} />
                </CommandMenuItem>
              ))}
            </CommandMenuGroup>
          );
        })}
        {most < found.length && <EndOfRows key={most} onReached={() => setMost(most + ROWS_AT_A_TIME)} />}
      </CommandMenuList>
    </CommandMenu>
  );
}

/**
 * Keyed by the row limit, so each portion mounts a new one that finds out its own position. It is
 * no longer rendered once all matches are drawn, which ends the growth.
 */
function EndOfRows({ onReached }: { onReached: () => void }) {
  const { ref, isNear } = useNearViewport<HTMLDivElement>();
  useEffect(() => {
    // May run more than once for a portion, as the callback is new with each render. Repeats don't
    // add up: each sets the same limit, such as 120 after 60.
    if (isNear) onReached();
  }, [isNear, onReached]);
  // It reaches up behind the last rows: the next ones are there before the end is seen.
  return <div ref={ref} className="pointer-events-none -mt-40 h-40" />;
}

/**
 * The check mark keeps its space when it is invisible, so the rows line up. It is hidden from
 * screen readers, which get the word instead.
 */
function SelectedMark({ shown }: { shown: boolean }) {
  return (
    <>
      <Check aria-hidden className={mergeClassNames("ml-auto text-accent", !shown && "invisible")} />
      {shown && <span className="sr-only">selected</span>}
    </>
  );
}
