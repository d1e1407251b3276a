import { relayDisplayText } from "@/lib/relay-url";
import type { OneRelayProgress, ProgressByRelay } from "@/nostr/subscriptions/relay-progress";
import { mergeClassNames } from "@/ui/class-names";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";

/** Whoever has told all has done its part, whatever happens to the connection later. */
function looksOf({ told, isAwaited }: OneRelayProgress): { words: string; dot: string } {
  if (told === "all") return { words: "responded", dot: "bg-open" };
  return isAwaited
    ? { words: "searching…", dot: "animate-pulse bg-muted" }
    : { words: "failed", dot: "bg-danger" };
}

function RelayStatusPill({ relay, progress }: { relay: string; progress: OneRelayProgress }) {
  const { words, dot } = looksOf(progress);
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

export function RelayPillRow({ label, relays }: { label: string; relays: ProgressByRelay }) {
  return (
    <span className="flex shrink-0 items-center gap-1.5">
      <span className="text-sm text-muted">{label}</span>
      {Array.from(relays, ([relay, progress]) => (
        <RelayStatusPill key={relay} relay={relay} progress={progress} />
      ))}
    </span>
  );
}

export function RelayStatusRow({ relays }: { relays: ProgressByRelay }) {
  if (relays.size === 0) return null;
  const isSearching = [...relays.values()].some(({ isAwaited }) => isAwaited);
  return <RelayPillRow label={isSearching ? "Searching:" : "Searched:"} relays={relays} />;
}
