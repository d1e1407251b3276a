/*
 * Renders the menu that narrows the runs to a kind of relationship or to one coordinator. It keeps
 * no state: the parent hands in the options and the current scope, and hears of a choice through
 * `onChange`. Keywords such as "related" and the public keys of coordinators share one string
 * value, so both groups of the menu feed the same scope.
 */
import { useDisplayName } from "@/identity/people/use-display-name";
import { UserLink } from "@/identity/people/user-link";
import { countedText } from "@/lib/number-text";
import {
  Select,
  SelectContent,
  SelectGroup,
  SelectItem,
  SelectLabel,
  SelectSeparator,
  SelectTrigger,
  SelectValue,
} from "@/ui/controls/select";
import type { CoordinatorOption } from "./coordinator-scopes";
import type { CoordinatorScope } from "./run-filters";

const AVAILABILITY_LABELS = { watching: "Watching", ready: "Ready, not watching" } as const;

/**
 * These end the second line of an item, after the availability and the number of runs, and so
 * start in lower case.
 */
const LEVEL_LABELS: Readonly<Record<CoordinatorOption["level"], string>> = {
  requested: "requested now",
  "previously-requested": "requested previously",
  unassociated: "unassociated",
};

/** Chooses whose runs to see, by what the maintainers have had to do with the coordinators or one by one. */
export function CoordinatorScopeSelect({
  options,
  scope,
  onChange,
}: {
  options: readonly CoordinatorOption[];
  scope: CoordinatorScope;
  onChange: (scope: CoordinatorScope) => void;
}) {
  // Counts coordinators, not their runs.
  const countOf = (level: CoordinatorOption["level"]) =>
    options.filter((option) => option.level === level).length;
  const [requested, previously, unassociated] = [
    countOf("requested"),
    countOf("previously-requested"),
    countOf("unassociated"),
  ];
  // An option has exactly one level, so the sum counts nobody twice: two requested now and one
  // previously give "Requested now or previously (3)". Entries that count zero are left out of the
  // menu.
  const relationships = [
    ["related", "Requested now or previously", requested + previously],
    ["requested", "Requested now", requested],
    ["previously-requested", "Requested previously", previously],
    ["unassociated", "Unassociated coordinators", unassociated],
  ] as const;
  // The trigger doesn't name the choice; a tick merely tells that some filter is on.
  return (
    <Select value={scope} onValueChange={onChange}>
      <SelectTrigger aria-label="Filter actions by coordinator" className="w-auto border-line font-medium">
        <SelectValue>{scope === "all" ? "Coordinator" : "Coordinator ✓"}</SelectValue>
      </SelectTrigger>
      <SelectContent>
        <SelectGroup>
          <SelectLabel>Relationship</SelectLabel>
          <SelectItem value="all">All coordinators</SelectItem>
          {relationships.map(
            ([value, label, count]) =>
              count > 0 && (
                <SelectItem key={value} value={value}>
                  {label} ({count})
                </SelectItem>
              ),
          )}
        </SelectGroup>
        <SelectSeparator />
        <SelectGroup>
          <SelectLabel>Coordinator</SelectLabel>
          {options.map((option) => (
            <CoordinatorItem key={option.pubkey} option={option} />
          ))}
        </SelectGroup>
      </SelectContent>
    </Select>
  );
}

function CoordinatorItem({
  option: { pubkey, availability, runCount, level },
}: {
  option: CoordinatorOption;
}) {
  const { name } = useDisplayName(pubkey);
  // The table has no entry for an undefined availability, so that case is caught here.
  const availabilityLabel = availability ? AVAILABILITY_LABELS[availability] : "Offline";
  return (
    <SelectItem value={pubkey} textValue={`${name} ${availabilityLabel}`}>
      <span className="flex flex-wrap items-center gap-x-1.5">
        <UserLink pubkey={pubkey} avatarSize="xs" noLink withAddress />
      </span>
      <span className="block text-xs text-muted">
        {availabilityLabel} · {countedText(runCount, "run")} · {LEVEL_LABELS[level]}
      </span>
    </SelectItem>
  );
}
