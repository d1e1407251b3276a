import { Badge } from "@/ui/controls/badge";
import { useShownOutbox } from "./use-shown-outbox";

/** How many events have not reached the relays that must have them. */
export function OutboxPendingBadge() {
  const pending = useShownOutbox().filter((item) => !item.broadlySent).length;
  if (pending === 0) return null;
  return (
    <Badge variant="destructive">
      {pending}
      <span className="sr-only"> pending</span>
    </Badge>
  );
}
