import { use$ } from "applesauce-react/hooks/use-$";
import { outboxStore } from "@/nostr/outbox/outbox";
import { Badge } from "@/ui/controls/badge";

/** How many events have not reached the relays that must have them. */
export function OutboxPendingBadge() {
  const pending = use$(outboxStore.items$).filter((item) => !item.hidden && !item.broadlySent).length;
  if (pending === 0) return null;
  return (
    <Badge variant="destructive">
      {pending}
      <span className="sr-only"> pending</span>
    </Badge>
  );
}
