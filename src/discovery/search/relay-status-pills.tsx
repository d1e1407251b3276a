import { relayDisplayText } from "@/lib/relay-url";
import { mergeClassNames } from "@/ui/class-names";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import type { RelaySearchStatus, RelayStatuses } from "./relay-statuses";

const LOOKS: Record<RelaySearchStatus, { words: string; dot: string }> = {
  searching: { words: "searching…", dot: "animate-pulse bg-muted" },
  success: { words: "responded", dot: "bg-open" },
  error: { words: "failed", dot: "bg-danger" },
};

export function RelayStatusPill({ relay, status }: { relay: string; status: RelaySearchStatus }) {
  const { words, dot } = LOOKS[status];
  const name = relayDisplayText(relay);
  return (
    <Tooltip>
      <TooltipTrigger className="inline-flex h-6 shrink-0 items-center gap-1.5 rounded-full border bg-surface px-2 font-mono text-xs text-muted">
        <span aria-hidden className={mergeClassNames("size-1.5 rounded-full", dot)} />
        {name}
        <span className="sr-only">, {words}</span>
      </TooltipTrigger>
      <TooltipContent>
        {relay} — {words}
      </TooltipContent>
    </Tooltip>
  );
}

export function RelayPillRow({ label, statuses }: { label: string; statuses: RelayStatuses }) {
  return (
    <span className="flex shrink-0 items-center gap-1.5">
      <span className="text-sm text-muted">{label}</span>
      {Array.from(statuses, ([relay, status]) => (
        <RelayStatusPill key={relay} relay={relay} status={status} />
      ))}
    </span>
  );
}

export function RelayStatusRow({ statuses }: { statuses: RelayStatuses }) {
  if (statuses.size === 0) return null;
  const isSearching = [...statuses.values()].includes("searching");
  return <RelayPillRow label={isSearching ? "Searching:" : "Searched:"} statuses={statuses} />;
}
