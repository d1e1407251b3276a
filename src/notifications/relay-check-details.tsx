import type { RelayCoverage } from "@/nostr/read-before-write/read-progress";
import type { RelayCoverageGroup } from "@/nostr/read-before-write/relay-readiness";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";

type CheckedRelay = RelayCoverageGroup["relays"][number];

const PHASE_LABELS: Record<Exclude<CheckedRelay["phase"], "unavailable">, string> = {
  covered: "Ready",
  initial: "Checking",
  "catching-up": "Checking",
  "not-responding": "Not responding",
  stopped: "Stopped",
  "not-checked": "Not checked",
};

const REASON_LABELS: Record<NonNullable<RelayCoverage["reason"]>, string> = {
  auth: "Authentication required",
  "rate-limited": "Rate limited",
  permanent: "Request rejected",
  transport: "Disconnected",
  closed: "Recovering",
  error: "Recovering",
};

function relayPhaseLabel({ phase, reason }: CheckedRelay): string {
  if (phase !== "unavailable") return PHASE_LABELS[phase];
  return reason ? REASON_LABELS[reason] : "Unavailable";
}

function relayCoveragePhaseClass({ phase }: CheckedRelay): string {
  if (phase === "covered") return "bg-open-soft text-open";
  if (phase === "initial" || phase === "catching-up") return "bg-info-soft text-info";
  return "bg-warning-soft text-warning";
}

/** How far each of the relays has been checked without which nothing is written. */
export function RelayCheckDetails({ groups }: { groups: readonly RelayCoverageGroup[] }) {
  const checked = groups.filter(({ relays }) => relays.length > 0);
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
              {relays.map((relay) => (
                <li key={relay.relay} className="flex items-center justify-between gap-2 text-xs">
                  <span className="min-w-0 truncate font-mono" title={relay.relay}>
                    {relay.relay}
                  </span>
                  <Badge className={mergeClassNames("shrink-0", relayCoveragePhaseClass(relay))}>
                    {relayPhaseLabel(relay)}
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
