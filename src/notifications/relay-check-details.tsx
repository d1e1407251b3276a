/*
 * Shows a button whose popover lists relays by group, each with a badge for how far it has been
 * checked. Groups arrive through props, and the component keeps no state of its own, so a new
 * standing shows at the next render. The text and the colour of a badge are chosen separately,
 * from a table and from a function.
 */
import type { RelayStanding } from "@/nostr/read-before-write/relay-standings";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";
import type { CheckedRelays } from "./read-state/sync-status";

/**
 * The Record type makes the compiler ask for a label as soon as RelayStanding gains a member.
 * "closed" and "error" read the same on purpose of display: both show as "Recovering".
 */
const STANDING_LABELS: Record<RelayStanding, string> = {
  told: "Ready",
  asking: "Checking",
  silent: "Not responding",
  auth: "Authentication required",
  "rate-limited": "Rate limited",
  permanent: "Request rejected",
  lost: "Disconnected",
  closed: "Recovering",
  error: "Recovering",
  "not asked": "Not checked",
};

/**
 * Whatever is neither "told" nor "asking" gets the warning colours, "not asked" included. A new
 * standing would land there without a compiler error, unlike in the label table.
 */
function standingClass(standing: RelayStanding): string {
  if (standing === "told") return "bg-open-soft text-open";
  return standing === "asking" ? "bg-info-soft text-info" : "bg-warning-soft text-warning";
}

/** How far each of the relays has been checked without which nothing is written. */
export function RelayCheckDetails({ groups }: { groups: readonly CheckedRelays[] }) {
  // Groups without relays would leave a bare heading. Labels serve as React keys, so they must
  // differ between groups, as must the relays within one.
  const checked = groups.filter(({ relays }) => relays.length > 0);
  // With nothing to list, not even the button appears.
  if (checked.length === 0) return null;
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button variant="ghost" size="sm">
          Relay details
        </Button>
      </PopoverTrigger>
      <PopoverContent align="end" className="max-h-96 w-80 max-w-[calc(100vw-1rem)] overflow-y-auto">
        <p className="text-sm font-medium">Relay check details</p>
        <p className="text-xs text-muted">
          A write proceeds only when this feature's relay threshold is met.
        </p>
        {checked.map(({ label, relays }) => (
          <section key={label} aria-label={label} className="mt-3">
            <h3 className="text-xs font-medium text-muted">{label}</h3>
            <ul className="mt-1 space-y-1">
              {relays.map(({ relay, standing }) => (
                <li key={relay} className="flex items-center justify-between gap-2 text-xs">
                  <span className="min-w-0 truncate font-mono" title={relay}>
                    {relay}
                  </span>
                  <Badge className={mergeClassNames("shrink-0", standingClass(standing))}>
                    {STANDING_LABELS[standing]}
                  </Badge>
                </li>
              ))}
            </ul>
          </section>
        ))}
      </PopoverContent>
    </Popover>
  );
}
