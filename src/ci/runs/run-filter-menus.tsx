/*
 * Draws the menus that narrow a list of runs: one for a single choice among options, and one for
 * any number of people in groups. Neither keeps state of its own. What is chosen comes in as
 * props, a click hands the whole new choice to onChange, and the menu shows it once the caller
 * passes it back.
 */
import { ChevronDown } from "lucide-react";
import type { ReactNode } from "react";
import { UserLink } from "@/identity/people/user-link";
import { buildUserPath } from "@/links/person-identifier";
import { Button } from "@/ui/controls/button";
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuGroup,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from "@/ui/controls/dropdown-menu";

interface RunFilterOption<Value extends string> {
  readonly value: Value;
  /**
   * Plain text, because it is put into a string after the menu's label; the label above may be any
   * node, as it is drawn in the list.
   */
  readonly label: ReactNode;
  /** What the menu's button calls it. */
  readonly shortLabel: string;
}

/**
 * Stands for undefined in the radio group, whose values are strings. No option may use it as its
 * value, or it could not be told from "All".
 */
const ALL = "";

/** One choice, or none. What was chosen stays, even when no run is left that has it. */
export function RunsFilterMenu<Value extends string>({
  label,
  value,
  onChange,
  options,
}: {
  label: string;
  value: Value | undefined;
  onChange: (value: Value | undefined) => void;
  options: readonly RunFilterOption<Value>[];
}) {
  const chosen = options.find((option) => option.value === value);
  // A chosen value that no option has any more. It gets a radio item of its own below, so that the
  // group still has something to mark, and it keeps the menu from saying that there is nothing to
  // filter.
  const isGone = value !== undefined && chosen === undefined;
  // A value that is gone has no option to take a short label from, so the bare value is shown.
  const chosenLabel = chosen?.shortLabel ?? value;
  // Looking the string up among the options gives it back its type. If "refs/heads/old" is chosen
  // but gone, picking it again finds no option but equals the value, so it stays; picking "All"
  // matches neither and gives undefined.
  const choose = (next: string) =>
    onChange(options.find((option) => option.value === next)?.value ?? (next === value ? value : undefined));
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="outline" className="max-w-60">
          <span className="truncate">{chosenLabel === undefined ? label : `${label}: ${chosenLabel}`}</span>
          <ChevronDown className="opacity-50" aria-hidden />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start" className="max-w-80">
        <DropdownMenuLabel>Filter by {label.toLowerCase()}</DropdownMenuLabel>
        <DropdownMenuSeparator />
        {options.length === 0 && !isGone ? (
          <p className="px-2 py-1.5 text-sm text-muted">Nothing to filter yet</p>
        ) : (
          <DropdownMenuRadioGroup value={value ?? ALL} onValueChange={choose}>
            <DropdownMenuRadioItem value={ALL}>All</DropdownMenuRadioItem>
            {isGone && (
              <DropdownMenuRadioItem value={value}>{chosenLabel} (no matching runs)</DropdownMenuRadioItem>
            )}
            {options.map((option) => (
              <DropdownMenuRadioItem key={option.value} value={option.value}>
                {option.label}
              </DropdownMenuRadioItem>
            ))}
          </DropdownMenuRadioGroup>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

interface ActorGroup {
  /**
   * Also the React key of the group, so two groups in one menu must not share a label.
   */
  readonly label: "Requesters" | "Coordinators";
  readonly pubkeys: readonly string[];
  readonly selected: readonly string[];
  /**
   * Takes the full new selection of this group, not the one person who changed; an empty list
   * means everybody.
   */
  readonly onChange: (pubkeys: string[]) => void;
}

/** Any number of people, by the part they had in a run. */
export function ActorFilterMenu({ groups }: { groups: readonly ActorGroup[] }) {
  // Both groups count together: two requesters and one coordinator make "Actor (3)".
  const count = groups.reduce((sum, { selected }) => sum + selected.length, 0);
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="outline">
          {count > 0 ? `Actor (${count})` : "Actor"}
          <ChevronDown className="opacity-50" aria-hidden />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start" className="w-72">
        <p className="px-2 py-1.5 text-xs text-muted">
          Match any selection within each group. Both groups apply when selected.
        </p>
        {groups.map((group) => (
          <ActorFilterGroup key={group.label} {...group} />
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

/** People go on choosing. */
const keepOpen = (event: Event) => event.preventDefault();

function ActorFilterGroup({ label, pubkeys, selected, onChange }: ActorGroup) {
  const name = label.toLowerCase();
  // Builds a new array either way, as the selection is read-only and belongs to the caller. Taking
  // out the last person leaves an empty list, which ticks the "All" item again.
  const toggle = (pubkey: string) =>
    onChange(
      selected.includes(pubkey) ? selected.filter((other) => other !== pubkey) : [...selected, pubkey],
    );
  // Selecting an item would close the menu, hence keepOpen on each checkbox. Typing ahead goes by
  // textValue, the user path without its first character, rather than by the name that is drawn.
  return (
    <DropdownMenuGroup aria-label={label}>
      <DropdownMenuSeparator />
      <DropdownMenuLabel>{label}</DropdownMenuLabel>
      <DropdownMenuCheckboxItem
        checked={selected.length === 0}
        onCheckedChange={() => onChange([])}
        onSelect={keepOpen}
      >
        All {name}
      </DropdownMenuCheckboxItem>
      {pubkeys.map((pubkey) => (
        <DropdownMenuCheckboxItem
          key={pubkey}
          textValue={buildUserPath(pubkey).slice(1)}
          checked={selected.includes(pubkey)}
          onCheckedChange={() => toggle(pubkey)}
          onSelect={keepOpen}
        >
          <UserLink pubkey={pubkey} avatarSize="xs" noLink />
        </DropdownMenuCheckboxItem>
      ))}
      {pubkeys.length === 0 && <p className="py-1 pr-2 pl-8 text-sm text-muted">No {name} found.</p>}
    </DropdownMenuGroup>
  );
}
