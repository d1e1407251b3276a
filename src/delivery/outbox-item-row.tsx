/*
 * Renders one outbox item as a list row: its status, kind, age, a link to what the event is about
 * and the number of relays that accepted it. The overall status picks both the icon and the tint
 * of the row. Expanding is state of the row itself, while dismissing goes to the outbox store by
 * item id, so the row does not remove itself but waits for its parent to render without it.
 */
import { ChevronDown, ChevronUp, CircleAlert, CircleCheck, CircleX, Clock, Link2, X } from "lucide-react";
import { memo, useState } from "react";
import { Link } from "react-router";
import { outboxStore } from "@/nostr/outbox/outbox";
import { type OutboxItem, outboxItemStatus } from "@/nostr/outbox/outbox-item";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { RelativeTime } from "@/ui/ticking-time";
import { OutboxRelayGroups } from "./outbox-relay-groups";
import { outboxKindLabel } from "./outbox-texts";
import { useOutboxSummary } from "./use-outbox-summary";

/**
 * Derived from the function, so that a status added there fails to compile here until it has a
 * style below.
 */
type OutboxItemStatus = ReturnType<typeof outboxItemStatus>;

/**
 * Success and pending have no row class, so those rows keep the background of the list; the other
 * statuses are tinted.
 */
const STATUS_STYLES: Record<
  OutboxItemStatus,
  { Icon: typeof Clock; label: string; icon: string; row?: string }
> = {
  success: { Icon: CircleCheck, label: "Delivered", icon: "text-open" },
  partial: {
    Icon: CircleCheck,
    label: "Partly delivered",
    icon: "text-warning",
    row: "bg-warning-soft/40",
  },
  pending: { Icon: Clock, label: "Sending", icon: "animate-pulse text-muted" },
  permanent: { Icon: CircleAlert, label: "Refused", icon: "text-warning", row: "bg-closed-soft/40" },
  failed: { Icon: CircleX, label: "Failed", icon: "text-danger", row: "bg-closed-soft/40" },
  "no relay known": {
    Icon: CircleAlert,
    label: "No relay known",
    icon: "text-warning",
    row: "bg-closed-soft/40",
  },
};

function OutboxItemStatusIcon({ status }: { status: OutboxItemStatus }) {
  const { Icon, label, icon } = STATUS_STYLES[status];
  return (
    <span role="img" aria-label={label} title={label} className="mt-0.5 inline-flex shrink-0">
      <Icon aria-hidden className={mergeClassNames("size-4", icon)} />
    </span>
  );
}

/**
 * The memo compares props by reference: when the list renders again, a row is skipped if its item
 * and onClose are the same objects as before. An item changed in place would therefore go
 * unnoticed, and an onClose created on each render would defeat the memo.
 */
export const OutboxItemRow = memo(function OutboxItemRow({
  item,
  onClose,
}: {
  item: OutboxItem;
  /**
   * Runs when the summary link is followed, so that whatever surrounds the list can close. The
   * outbox page passes none.
   */
  onClose?: () => void;
}) {
  const [isOpen, setOpen] = useState(false);
  // May be undefined, in which case the row leaves out the link and still shows kind, time and
  // relay count.
  const summary = useOutboxSummary(item);
  const status = outboxItemStatus(item);
  // Counts successes only, while refused and failed relays stay in the total: success, success and
  // permanent read "2/3 relays".
  const accepted = item.relays.filter((relay) => relay.status === "success").length;
  return (
    <li className={mergeClassNames("px-3 py-2", STATUS_STYLES[status].row)}>
      <div className="flex items-start gap-2.5">
        <OutboxItemStatusIcon status={status} />
        <div className="min-w-0 grow">
          <div className="flex flex-wrap items-center gap-x-2">
            <Badge variant="secondary">{outboxKindLabel(item.event.kind)}</Badge>
            <RelativeTime unixSeconds={item.createdAt} />
          </div>
          {summary && (
            <Link
              to={summary.path}
              title={summary.label}
              className="mt-0.5 flex max-w-full items-center gap-1.5 text-sm hover:text-accent hover:underline"
              onClick={onClose}
            >
              <span className="max-sm:line-clamp-2 sm:truncate">{summary.label}</span>
              <Link2 aria-hidden className="size-3.5 shrink-0 text-muted" />
            </Link>
          )}
          <p className="mt-0.5 text-xs text-muted tabular-nums">
            {accepted}/{item.relays.length} relays
          </p>
        </div>
        <div className="-mr-1 flex shrink-0">
          <Button
            variant="ghost"
            size="icon"
            aria-label={isOpen ? "Collapse" : "Expand"}
            onClick={() => setOpen(!isOpen)}
          >
            {isOpen ? <ChevronUp /> : <ChevronDown />}
          </Button>
          <Button
            variant="ghost"
            size="icon"
            aria-label="Dismiss"
            onClick={() => void outboxStore.dismiss(item.id)}
          >
            <X />
          </Button>
        </div>
      </div>
      {isOpen && (
        <div className="mt-2 md:pl-6.5">
          <OutboxRelayGroups item={item} />
        </div>
      )}
    </li>
  );
});
