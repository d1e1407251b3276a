/*
 * Shows the author of an event how its delivery to relays stands: an icon and a few words that
 * open a popover with the relays by group. The exported badge compares the active pubkey with the
 * event's author, and only on a match mounts the inner component that listens to the outbox. That
 * component finds the outbox item by event id and derives both the status, which picks icon and
 * color, and the text from it, so the two change together.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { use$ } from "applesauce-react/hooks/use-$";
import { CircleCheck, CircleDashed, CircleX, LoaderCircle } from "lucide-react";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { outboxStore } from "@/nostr/outbox/outbox";
import { type DeliveryStatus, deliveryStatusOf } from "@/nostr/outbox/outbox-item";
import { mergeClassNames } from "@/ui/class-names";
import { Popover, PopoverContent, PopoverTrigger } from "@/ui/controls/popover";
import { OutboxRelayGroups } from "./outbox-relay-groups";
import { deliveryText } from "./outbox-texts";

const STYLES = {
  publishing: { Icon: LoaderCircle, motion: "animate-spin", color: "text-warning" },
  partial: { Icon: CircleDashed, motion: "animate-pulse", color: "text-warning" },
  "broadly-published": { Icon: CircleCheck, motion: "", color: "text-open" },
  failed: { Icon: CircleX, motion: "", color: "text-danger" },
  "no relay known": { Icon: CircleX, motion: "", color: "text-warning" },
} as const;

function DeliveryStatusIcon({ status, className }: { status: DeliveryStatus; className?: string }) {
  const { Icon, motion } = STYLES[status];
  return <Icon aria-hidden className={mergeClassNames("size-2.5 shrink-0", motion, className)} />;
}

/** Beside something the reader has written: whether it has arrived, and on request where. */
export function DeliveryStatusBadge({ event }: { event: NostrEvent }) {
  // For anyone else's event this is false, which React renders as nothing.
  return useActivePubkey() === event.pubkey && <OwnDeliveryStatus event={event} />;
}

function OwnDeliveryStatus({ event }: { event: NostrEvent }) {
  const item = use$(outboxStore.items$).find(({ id }) => id === event.id);
  // Without an item in the outbox there is nothing to tell, and a hidden item keeps its badge
  // hidden too.
  if (!item || item.hidden) return null;
  const status = deliveryStatusOf(item);
  const text = deliveryText(item);
  const summary = (
    <>
      <DeliveryStatusIcon status={status} />
      {text}
    </>
  );
  // Shared by the trigger and the first line of the popover, so that both have the same color.
  const look = mergeClassNames("inline-flex items-center gap-1 text-xs tabular-nums", STYLES[status].color);
  return (
    <Popover>
      <PopoverTrigger
        aria-label={`Relay delivery status: ${text}`}
        className={mergeClassNames("touch-target rounded-sm hover:underline", look)}
      >
        {summary}
      </PopoverTrigger>
      <PopoverContent align="start" className="w-96 max-w-[calc(100vw-2rem)]">
        <p className={mergeClassNames("mb-2", look)}>{summary}</p>
        <OutboxRelayGroups item={item} />
      </PopoverContent>
    </Popover>
  );
}
