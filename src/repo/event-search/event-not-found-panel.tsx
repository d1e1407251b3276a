/*
 * Explains why an event that was looked for can't be shown, and offers ways on from there. The
 * panel holds no search state: it derives everything from the `search` it is given, and a retry
 * goes back through `onRetry` or `search.retry`, whose results arrive as new props. `Outcome` sums
 * the search up in one heading and sentence, while `RelayAnswers` shows how each relay stands. A
 * known deletion or vanished author outranks what the relays answered, both in the heading and in
 * whether a retry is offered.
 */
import { Ban, Check, Clock, Copy, Ghost, LoaderCircle, SearchX, Trash2, Unplug } from "lucide-react";
import type { ReactNode } from "react";
import { Link } from "react-router";
import { toNevent } from "@/links/event-reference";
import type { OneRelayProgress, RelayState } from "@/nostr/subscriptions/relay-progress";
import { Button } from "@/ui/controls/button";
import { Card } from "@/ui/controls/card";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useAutoRetry } from "@/ui/feedback/use-auto-retry";
import { useCopiedMark } from "@/ui/feedback/use-copied-mark";
import { useCopyWithRecovery } from "@/ui/feedback/use-copy-with-recovery";
import { type EventSearch, type EventSearchState, hasConcluded } from "./event-search-state";

interface EventNotFoundPanelProps {
  search: EventSearch;
  /** The event that was looked for, if it has an id of its own. */
  eventId?: string | undefined;
  /** What the texts call it, such as "Issue". */
  itemLabel: string;
  /**
   * The link back needs both this and `backLabel`; with one of them missing it is left out.
   */
  backPath?: string;
  backLabel?: string;
  /** Asks further relays. */
  onSearchMore?: () => void;
  /** Those are being asked already, or were. */
  searchMoreActive?: boolean;
  /** In place of starting the search again. */
  onRetry?: () => void;
  /** What matters more to people than how each relay answered. */
  children?: ReactNode;
}

/** In place of something that no relay gave: why, how each relay answered, and what to do next. */
export function EventNotFoundPanel(props: EventNotFoundPanelProps) {
  const { search, eventId, itemLabel, backPath, backLabel, onSearchMore, searchMoreActive, onRetry } = props;
  const { found, deleted, vanished } = search;
  // `hasConcluded` is also true once a deletion or a vanished author is known, so both have to be
  // ruled out here, or a retry would be offered for what the author withdrew.
  const canRetry = hasConcluded(search) && !deleted && !vanished;
  // `failed` and `busy` are never true together, and both are false for an event that was found,
  // deleted or whose author vanished, which leaves nothing to retry. The hook runs on every
  // render, even when its controls aren't shown, because hooks can't be called conditionally.
  const recovery = useAutoRetry({
    resourceKey: eventId ?? itemLabel,
    failed: canRetry,
    busy: !found && !hasConcluded(search),
    onRetry: onRetry ?? search.retry,
  });
  return (
    <div className="mx-auto flex w-full max-w-2xl flex-col gap-4 px-4 py-10 max-md:py-6">
      <Outcome search={search} itemLabel={itemLabel} searchMoreActive={searchMoreActive} />
      {props.children}
      {onSearchMore && !searchMoreActive && (
        <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
          <Button variant="outline" onClick={onSearchMore}>
            Try more relays
          </Button>
          <p className="text-sm text-muted">
            Only maintainer-curated relays were searched.
            <br />
            {itemLabel} may exist on others.
          </p>
        </div>
      )}
      {canRetry && <RetryControls recovery={recovery} />}
      {eventId && <CopyableNevent eventId={eventId} />}
      {search.groups.length > 0 && <RelayAnswers search={search} />}
      {backPath && backLabel && (
        <Link to={backPath} className="touch-target self-start text-sm text-accent hover:underline">
          {backLabel}
        </Link>
      )}
    </div>
  );
}

/**
 * The order of the tests matters. Deletion and vanishing come first because they explain the
 * absence even while relays are still being read, and relays are counted only once the reading is
 * no longer loading.
 */
function Outcome({
  search,
  itemLabel,
  searchMoreActive,
}: Pick<EventNotFoundPanelProps, "search" | "itemLabel" | "searchMoreActive">) {
  const item = itemLabel.toLowerCase();
  // The "status" role lets screen readers announce the outcome when it changes, without moving the
  // focus.
  const outcome = (icon: ReactNode, heading: string, text: string) => (
    <div role="status" className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-3 gap-y-1">
      <span className="mt-1 text-muted [&_svg]:size-5" aria-hidden>
        {icon}
      </span>
      <h1 className="text-xl font-semibold">{heading}</h1>
      <p className="col-start-2 text-muted">{text}</p>
    </div>
  );
  if (search.deleted)
    return outcome(
      <Trash2 />,
      `${itemLabel} was deleted`,
      `The author published a deletion request for this ${item}.`,
    );
  if (search.vanished)
    return outcome(
      <Ghost />,
      "Author has vanished",
      "The author published a request to vanish (NIP-62), asking all relays to delete their events.",
    );
  if (search.found) return null;
  const { reading, groups } = search;
  if (reading === "loading") {
    // The first group with a relay still awaited names the heading. When there is none, the search
    // is waiting for a list of relays or for deletion requests, and the heading just says
    // "relays".
    const active = groups.find(({ relays }) => [...relays.values()].some(({ isAwaited }) => isAwaited));
    return outcome(
      <LoaderCircle className="animate-spin" />,
      `Searching ${active?.label ?? "relays"}…`,
      `Looking for this ${item} on connected relays.`,
    );
  }
  // No relay is counted twice, since the search puts each one into the first group that names it.
  const relays = groups.flatMap((group) => [...group.relays.values()]);
  const untold = relays.filter(({ told }) => told !== "all");
  // Of four relays, say one told all, one refused for "auth" and two are silent: three are untold,
  // one is refusing and two are missing, so the text says that 2 of 4 didn't answer.
  const refusing = untold.filter(refusesForGood).length;
  const missing = untold.length - refusing;
  // Comes before the refusals because a missing relay may still have the event, so one silent
  // relay beside a refusing one gets this text and not the next.
  if (missing > 0) {
    return outcome(
      <Unplug />,
      missing === relays.length ? "No relay answered" : `${itemLabel} not found on the relays that answered`,
      `${missing} of ${relays.length} relays didn't answer. They are still being asked.`,
    );
  }
  if (refusing === relays.length)
    return outcome(
      <Ban />,
      `${itemLabel} not found`,
      `No relay would tell. The ${item} may be private, or they want you to sign in first.`,
    );
  const where = searchMoreActive ? "any searched relays" : "repository relays";
  // For a reading that falls short although no relay is missing. If none refused either, the gap
  // is in the deletion requests, whose progress counts towards `reading` but isn't listed in
  // `groups`.
  const reservation =
    refusing > 0
      ? `${refusing} of ${relays.length} relays could not be read.`
      : "Not all of them could tell whether it was deleted.";
  return outcome(
    <SearchX />,
    `${itemLabel} not found on ${where}`,
    reading === "read" ? "No deletion request found either." : reservation,
  );
}

/** Asking on won't change that: strangers get no other answer from the relays of a private repository. */
function refusesForGood(relay: OneRelayProgress): boolean {
  // A relay refusing for another reason counts as missing, so the panel goes on saying that it is
  // still being asked.
  return relay.state === "refused" && (relay.refusal === "auth" || relay.refusal === "permanent");
}

function CopyableNevent({ eventId }: { eventId: string }) {
  const copy = useCopyWithRecovery();
  const { copied, markCopied } = useCopiedMark();
  const nevent = toNevent(eventId);
  return (
    <div className="flex items-center gap-1">
      <code className="min-w-0 truncate font-mono text-xs text-muted">{nevent}</code>
      <Button
        variant="ghost"
        size="icon"
        title="Copy nevent"
        aria-label="Copy nevent"
        onClick={() => copy(nevent, markCopied)}
      >
        {copied ? <Check className="text-open" aria-hidden /> : <Copy aria-hidden />}
      </Button>
    </div>
  );
}

function RelayAnswers({ search }: { search: EventSearchState }) {
  const { groups, settled, reading } = search;
  // Deletion requests are asked for only after the search has settled, and have no row of their
  // own. So when nobody in the list is awaited but the reading is still loading, the wait is put
  // down to them. `hasConcluded` removes that line as soon as a deletion is known, even if other
  // relays have yet to answer about it.
  const isAwaited = groups.some(({ relays }) => [...relays.values()].some((relay) => relay.isAwaited));
  return (
    <Card className="divide-y text-sm shadow-none">
      {groups.map(({ label, relays }) => (
        <section key={label} className="px-4 py-3">
          <h2 className="pb-1 text-xs text-muted">{label}</h2>
          <ul>
            {Array.from(relays, ([url, progress]) => (
              <SearchedRelayRow key={url} url={url} progress={progress} />
            ))}
          </ul>
        </section>
      ))}
      {settled && !isAwaited && reading === "loading" && !hasConcluded(search) && (
        <p className="flex items-center gap-2 px-4 py-3 text-muted">
          <LoaderCircle className="size-4 animate-spin" aria-hidden />
          Checking for deletion requests…
        </p>
      )}
    </Card>
  );
}

/**
 * Keyed by each possible state, so a state added to `RelayState` won't compile until it has a look
 * here. `failed` strikes the address through.
 */
const STATE_LOOKS: Record<RelayState["state"], { icon: ReactNode; text?: string; failed?: true }> = {
  asking: { icon: <LoaderCircle className="animate-spin text-accent" /> },
  told: { icon: <Check className="text-muted" />, text: "not found" },
  silent: { icon: <Clock className="text-muted" />, text: "no response" },
  refused: { icon: <Ban className="text-danger" />, text: "connection failure", failed: true },
  lost: { icon: <Unplug className="text-danger" />, text: "connection failure", failed: true },
};

function SearchedRelayRow({ url, progress }: { url: string; progress: OneRelayProgress }) {
  // A complete answer outweighs what became of the connection later: a relay that told all and was
  // then lost still shows the check mark and "not found".
  const { icon, text, failed } = STATE_LOOKS[progress.told === "all" ? "told" : progress.state];
  return (
    <li className="flex min-h-7 items-center gap-2">
      <span className="flex size-4 shrink-0 [&_svg]:size-4" aria-hidden>
        {icon}
      </span>
      <span className={`min-w-0 truncate font-mono text-xs ${failed ? "text-danger line-through" : ""}`}>
        {url}
      </span>
      {text && <span className="ml-auto shrink-0 text-xs text-muted">{text}</span>}
    </li>
  );
}
