import { Check, ChevronDown, GitBranch, GitCommitHorizontal, Tag } from "lucide-react";
import { useState } from "react";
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
  CommandMenuSeparator,
} from "@/ui/controls/command-menu";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";
import type { RefListItem } from "../refs/ref-list";
import { refMatchesSelection, refSelectorValue } from "./compare-refs";

interface RefPickerProps {
  /** Which side of the comparison it chooses. */
  label: "base" | "compare";
  /** As the address names it. */
  value: string;
  refs: readonly RefListItem[];
  defaultBranch: string | undefined;
  loading: boolean;
  onChange: (value: string) => void;
}

/** Chooses one side of a comparison: HEAD, a branch or a tag. */
export function RefPicker({ label, value, refs, defaultBranch, loading, onChange }: RefPickerProps) {
  const [open, setOpen] = useState(false);
  const selected = refs.find((ref) => refMatchesSelection(ref, refs, value));
  const Icon = selected?.isTag ? Tag : selected || value === "HEAD" ? GitBranch : GitCommitHorizontal;
  const choose = (chosen: string) => {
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
          className="min-w-0 shrink justify-start max-sm:w-full"
        >
          <span className="sr-only">Choose {label} ref,</span>
          <span className="font-normal text-muted">{label}:</span>
          <Icon aria-hidden className="text-muted" />
          <span className="truncate">{selected?.name ?? value}</span>
          <ChevronDown aria-hidden className="ml-auto text-muted" />
        </Button>
      </PopoverTrigger>
      <PopoverContent align="start" className="w-80 max-w-[calc(100vw-1rem)] p-0">
        <RefMenu value={value} refs={refs} defaultBranch={defaultBranch} onChoose={choose} />
      </PopoverContent>
    </Popover>
  );
}

const searchTextOf = ({ isTag, name }: RefListItem) => `${isTag ? "tag" : "branch"} ${name}`;

function RefMenu({
  value,
  refs,
  defaultBranch,
  onChoose,
}: Pick<RefPickerProps, "value" | "refs" | "defaultBranch"> & { onChoose: (value: string) => void }) {
  const groups = [
    { heading: "Branches", icon: GitBranch, items: refs.filter(({ isBranch }) => isBranch) },
    { heading: "Tags", icon: Tag, items: refs.filter(({ isTag }) => isTag) },
  ];
  const selected = refs.find((ref) => refMatchesSelection(ref, refs, value));
  return (
    <CommandMenu label="Branches and tags" defaultValue={selected && searchTextOf(selected)}>
      <CommandMenuInput placeholder="Find a branch or tag…" />
      <CommandMenuList>
        <CommandMenuEmpty>No matching refs found.</CommandMenuEmpty>
        <CommandMenuGroup heading="Default">
          <CommandMenuItem value="HEAD default" onSelect={() => onChoose("HEAD")}>
            <GitBranch aria-hidden className="text-muted" />
            HEAD
            {defaultBranch && <span className="truncate text-muted">{defaultBranch}</span>}
            <SelectedMark shown={value === "HEAD"} />
          </CommandMenuItem>
        </CommandMenuGroup>
        {groups.map(({ heading, icon: Icon, items }) => {
          if (items.length === 0) return null;
          return [
            <CommandMenuSeparator key="separator" />,
            <CommandMenuGroup key="refs" heading={heading}>
              {items.map((ref) => (
                <CommandMenuItem
                  key={ref.name}
                  value={searchTextOf(ref)}
                  onSelect={() => onChoose(refSelectorValue(ref, refs))}
                >
                  <Icon aria-hidden className="text-muted" />
                  <span className="truncate">{ref.name}</span>
                  {ref.isDefault && <Badge variant="outline">default</Badge>}
                  <SelectedMark shown={refMatchesSelection(ref, refs, value)} />
                </CommandMenuItem>
              ))}
            </CommandMenuGroup>,
          ];
        })}
      </CommandMenuList>
    </CommandMenu>
  );
}

function SelectedMark({ shown }: { shown: boolean }) {
  return (
    <>
      <Check aria-hidden className={mergeClassNames("ml-auto text-accent", !shown && "invisible")} />
      {shown && <span className="sr-only">selected</span>}
    </>
  );
}
