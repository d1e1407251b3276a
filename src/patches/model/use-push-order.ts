/*
 * Asks for the order of an item's pushes where its revisions leave that in doubt, and otherwise
 * answers at once.
 */
import { findPushesInDoubt, type PushOrder } from "@/repo/items/push-order";
import { usePushOrders } from "@/repo/items/use-push-orders";
import type { PrItem } from "./pull-request-model";

const AS_DATED: PushOrder = { leftOut: [] };

/** Undefined while it is being read. */
export function usePushOrder(pr: PrItem | undefined, targetHead?: string): PushOrder | undefined {
  const doubt = pr && findPushesInDoubt(pr.revisions.flatMap(({ events }) => events));
  const orders = usePushOrders(new Map(doubt && [[pr.id, doubt]]), pr?.tip.cloneUrls ?? [], targetHead);
  // A missing item has no doubt either, so it gets the constant.
  return doubt ? orders?.get(pr.id) : AS_DATED;
}
