import { pairwise, type Subscription } from "rxjs";
import { unique } from "@/lib/sets";
import { outboxStore } from "@/nostr/outbox/outbox";
import { deliveryStatusOf } from "@/nostr/outbox/outbox-item";
import { toast } from "@/ui/feedback/toast-store";

/** What people publish shows at once, before any relay has it: they hear when not one takes it. */
export function tellOfRefusals(): Subscription {
  return outboxStore.items$.pipe(pairwise()).subscribe(([before, now]) => {
    const known = new Map(before.map((item) => [item.id, item]));
    for (const item of now) {
      const earlier = known.get(item.id);
      if (!earlier || earlier === item || item.hidden || item.authorLeft) continue;
      if (deliveryStatusOf(item) !== "failed" || deliveryStatusOf(earlier) === "failed") continue;
      const reasons = unique(item.relays.flatMap(({ message }) => message || [])).join("; ");
      toast({
        variant: "destructive",
        duration: Number.POSITIVE_INFINITY,
        title: "No relay took what you published",
        description: `It stays in your outbox, where you can send it again.${reasons && ` Why: ${reasons}`}`,
      });
    }
  });
}
