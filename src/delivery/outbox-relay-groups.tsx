/*
 * Shows for one outbox item which relays it goes to, in one section for each reason they were
 * chosen, with the answer of each relay. The item's relays are regrouped by their group ids, each
 * section names its group and counts acceptances, and each relay row shows status, timers, a retry
 * button and, on request, its attempts. Delivery state is only read here: a retry goes to the
 * outbox store with event id and relay url, and the result comes back as a new item from above.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { Check, ChevronDown, ChevronUp, CircleAlert, Clock, RotateCw, X } from "lucide-react";
import { type ReactNode, useId, useState } from "react";
import { RELAY_LIST_KIND } from "@/events/event-kinds";
import { UserAvatar } from "@/identity/people/user-avatar";
import { UserName } from "@/identity/people/user-link";
import { outboxStore } from "@/nostr/outbox/outbox";
import type { OutboxItem, OutboxRelayEntry, PublishAttempt } from "@/nostr/outbox/outbox-item";
import { isBestEffort, type RelayGroupId, readRelayGroupId } from "@/nostr/outbox/relay-group-id";
import { RepoCoordinateChip } from "@/repo/chips/repository-chip";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";
import { useElapsedSince, useRelativeTime, useRetryCountdown } from "@/ui/ticking-time";
import { relayStatusText } from "./outbox-texts";

/**
 * The words and the icon have separate classes because they can differ: a retrying relay has text
 * in the warning color beside a muted, spinning icon.
 */
const RELAY_STATUS_STYLES = {
  success: { Icon: Check, text: "text-open", icon: "text-open" },
  permanent: { Icon: CircleAlert, text: "text-warning", icon: "text-warning" },
  retrying: { Icon: RotateCw, text: "text-warning", icon: "animate-spin text-muted" },
  pending: { Icon: Clock, text: "text-muted", icon: "animate-pulse text-muted" },
  failed: { Icon: X, text: "text-danger", icon: "text-danger" },
};

function RelayStatusIcon({ status }: { status: OutboxRelayEntry["status"] }) {
  const { Icon, icon } = RELAY_STATUS_STYLES[status];
  return <Icon aria-hidden className={mergeClassNames("size-3.5 shrink-0", icon)} />;
}

/** Where an event goes and how each relay answered, by the reasons for which the relays were chosen. */
export function OutboxRelayGroups({ item }: { item: OutboxItem }) {
  // A relay chosen for several reasons is shown under each of them, and the set keeps one section
  // for each id in order of first appearance. Relays with the groups [A, B] and [B] give section A
  // with one relay and section B with two. An item without relays gives no sections.
  const groups = [...new Set(item.relays.flatMap((relay) => relay.groups))];
  return (
    <div className="flex flex-col gap-2">
      {groups.map((group) => (
        <RelayGroup
          key={group}
          id={group}
          relays={item.relays.filter((relay) => relay.groups.includes(group))}
          event={item.event}
        />
      ))}
    </div>
  );
}

function RelayGroup({
  id,
  relays,
  event,
}: {
  id: RelayGroupId;
  relays: OutboxRelayEntry[];
  event: NostrEvent;
}) {
  // The same group id can be on the page several times, once for each expanded item, so the id
  // that labels the section has to be generated.
  const labelId = useId();
  // Counts within this group only. As a relay may be in several groups, the totals of the sections
  // can add up to more than the item has relays.
  const accepted = relays.filter((relay) => relay.status === "success").length;
  return (
    <section aria-labelledby={labelId} className="rounded-md border border-line bg-surface">
      <h3 className="flex items-center gap-2 border-b border-line px-2.5 py-1.5 text-xs font-normal text-muted">
        <span id={labelId} className="flex min-w-0 grow items-center gap-1.5">
          <RelayGroupLabel id={id} kind={event.kind} />
        </span>
        <span className="tabular-nums">
          {accepted}/{relays.length}
        </span>
      </h3>
      <ul className="divide-y divide-line">
        {relays.map((relay) => (
          <OutboxRelayRow key={relay.url} relay={relay} itemId={event.id} />
        ))}
      </ul>
    </section>
  );
}

/**
 * Keyed by the names that a group of type list can carry; a further name needs an entry here.
 */
const LIST_NAMES = {
  "fallback-relays": "Fallback Relays",
  "index-relays": "Index Relays",
  "git-index": "Git Index",
  "bootstrap-relays": "Bootstrap Relays",
};

/**
 * Turns a group id into the heading of its section. The event's kind is needed as well, because
 * the fixed groups are worded differently for relay lists.
 */
function RelayGroupLabel({ id, kind }: { id: RelayGroupId; kind: number }) {
  const group = readRelayGroupId(id);
  switch (group?.type) {
    case "outbox":
    case "inbox":
      return (
        <>
          {group.type}:
          <span className="inline-flex min-w-0 items-center gap-1 rounded-full border border-line bg-raised px-2 leading-5 text-ink">
            <UserAvatar pubkey={group.pubkey} size="xs" className="size-3.5" />
            <UserName pubkey={group.pubkey} className="truncate" />
          </span>
        </>
      );
    case "repository":
      return (
        <>
          repo: <RepoCoordinateChip coord={group.coordinate} />
        </>
      );
    case "fixed":
      // The kind decides first, and only for a relay list does the best-effort mark tell the
      // previous mailbox relays from the proposed ones.
      if (kind !== RELAY_LIST_KIND) return "Relays of the repository and its people";
      return isBestEffort(id) ? "Previous mailbox relays (best effort)" : "Proposed mailbox relays";
    case "list":
      return (
        <>
          <Badge variant="secondary">{LIST_NAMES[group.name]}</Badge>
          {isBestEffort(id) && " (best effort)"}
        </>
      );
    // An id that cannot be read as a group is shown as it stands, so the section still has a
    // label.
    case undefined:
      return <span className="truncate">{id}</span>;
  }
}

/**
 * With asChild the trigger becomes the child itself instead of an element around it, which keeps
 * the retry button from being nested in another button. The children must therefore be a single
 * element that accepts props and a ref.
 */
function Hint({ text, children }: { text: string; children: ReactNode }) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>{children}</TooltipTrigger>
      <TooltipContent>{text}</TooltipContent>
    </Tooltip>
  );
}

/**
 * Open or closed is kept for each row, so a relay that is listed in two groups can be expanded in
 * one and collapsed in the other.
 */
function OutboxRelayRow({ relay, itemId }: { relay: OutboxRelayEntry; itemId: string }) {
  const [isOpen, setOpen] = useState(false);
  // The attempts are shown last one first; toReversed copies, so the array of the outbox item is
  // not reordered. Their keys join the time with the position in the original array: two attempts
  // at 100 get "100 0" and "100 1", and these keys stay the same when a later attempt is appended.
  const { url, status, attempts } = relay;
  // Read only while pending, so a time left over on a relay that has since answered starts no
  // clock. A pending relay without it, and without attempts, is shown as queued.
  const inFlightSince = status === "pending" ? relay.inFlightSince : undefined;
  // Both timer hooks are called on every render, with undefined when there is nothing to time,
  // because hooks may not be called conditionally.
  const elapsed = useElapsedSince(inFlightSince);
  const countdown = useRetryCountdown(status === "retrying" ? relay.retryAfter : undefined);
  // Success needs no retry and pending is already waiting its turn or an answer. Retrying is
  // included, so the button is there during the countdown too.
  const canRetry = status === "failed" || status === "retrying" || status === "permanent";
  return (
    <li className="px-2.5 py-1">
      <div className="flex items-center gap-2 text-xs">
        <RelayStatusIcon status={status} />
        <div className="flex min-w-0 grow items-center gap-x-2 max-md:flex-col max-md:items-start">
          <span className="max-w-full min-w-0 truncate font-mono md:grow" title={url}>
            {url}
          </span>
          <span className="flex shrink-0 gap-2 tabular-nums">
            <span className={RELAY_STATUS_STYLES[status].text}>{relayStatusText(relay)}</span>
            {elapsed && (
              <Hint text="Elapsed time since the EVENT message was sent">
                <span className="text-muted">{elapsed}</span>
              </Hint>
            )}
            {countdown && <span className="text-muted">{countdown}</span>}
          </span>
        </div>
        <div className="flex shrink-0">
          {canRetry && (
            <Hint text="Retry now">
              <Button
                variant="ghost"
                size="icon"
                aria-label="Retry relay"
                onClick={() => void outboxStore.retryRelay(itemId, url)}
              >
                <RotateCw />
              </Button>
            </Hint>
          )}
          <Button
            variant="ghost"
            size="icon"
            aria-label={isOpen ? "Hide detail" : "Show detail"}
            onClick={() => setOpen(!isOpen)}
          >
            {isOpen ? <ChevronUp /> : <ChevronDown />}
          </Button>
        </div>
      </div>
      {isOpen && (
        <ul className="mb-1 flex flex-col gap-1 pl-5.5 text-xs text-muted">
          {inFlightSince !== undefined && <InFlightRow since={inFlightSince} elapsed={elapsed} />}
          {attempts.toReversed().map((attempt) => (
            <PublishAttemptRow key={`${attempt.at} ${attempts.indexOf(attempt)}`} attempt={attempt} />
          ))}
          {status === "pending" && inFlightSince === undefined && attempts.length === 0 && (
            <li>Queued — waiting for a connection slot</li>
          )}
        </ul>
      )}
    </li>
  );
}

/**
 * An attempt records only whether it went well, so it borrows the success and failed icons of the
 * relay statuses. An empty message leaves just the time.
 */
function PublishAttemptRow({ attempt }: { attempt: PublishAttempt }) {
  const time = useRelativeTime(attempt.at);
  return (
    <li className="flex gap-1.5">
      <span className="flex h-4 items-center">
        <RelayStatusIcon status={attempt.ok ? "success" : "failed"} />
      </span>
      <span className="min-w-0">
        {time}
        {attempt.message && <span className="block break-words text-ink">{attempt.message}</span>}
      </span>
    </li>
  );
}

/**
 * The elapsed time is handed down from the row rather than measured again, so the line above and
 * this one show the same value. Until there is one, an ellipsis stands in its place.
 */
function InFlightRow({ since, elapsed }: { since: number; elapsed: string | null }) {
  const time = useRelativeTime(since);
  return (
    <li className="flex gap-1.5">
      <span className="flex h-4 items-center">
        <RelayStatusIcon status="pending" />
      </span>
      <span>
        sent {time}
        <span className="block tabular-nums">waiting for response{elapsed ? ` (${elapsed})` : "…"}</span>
      </span>
    </li>
  );
}
