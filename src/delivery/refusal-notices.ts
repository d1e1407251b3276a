import { pairwise, type Subscription } from "rxjs";
import { beginningOf } from "@/lib/excerpt";
import { unique } from "@/lib/sets";
import { outboxStore } from "@/nostr/outbox/outbox";
import { deliveryStatusOf, type OutboxItem } from "@/nostr/outbox/outbox-item";
import { toast } from "@/ui/feedback/toast-store";
import { isForReader } from "./use-shown-outbox";

/** The outbox has them in full; a phone's whole window would be covered. */
const LONGEST_REASONS = 200;

/** Without a network no relay is reached at all: that is no refusal, and the outbox goes on once there is one. */
function isRefused(item: OutboxItem): boolean {
  return (
    deliveryStatusOf(item) === "failed" &&
    item.relays.every(({ inFlightSince }) => inFlightSince === undefined) &&
    item.relays.some(({ transientSubkind }) => !transientSubkind?.startsWith("connection"))
  );
}

/** What people publish shows at once, before any relay has it: they hear when not one takes it. */
export function tellOfRefusals(): Subscription {
  return outboxStore.items$.pipe(pairwise()).subscribe(([before, now]) => {
    const known = new Map(before.map((item) => [item.id, item]));
    for (const item of now) {
      const earlier = known.get(item.id);
      if (!earlier || earlier === item || !isForReader(item)) continue;
      if (!isRefused(item) || isRefused(earlier)) continue;
      const all = unique(item.relays.flatMap(({ message }) => message || [])).join("; ");
      const beginning = beginningOf(all, LONGEST_REASONS);
      const reasons = beginning === all ? all : `${beginning}…`;
      toast({
        variant: "destructive",
        duration: Number.POSITIVE_INFINITY,
        title: "No relay took what you published",
        description: `It stays in your outbox, where you can send it again.${reasons && ` Why: ${reasons}`}`,
      });
    }
  });
}
