import type { Filter } from "applesauce-core/helpers/filter";
import type { Observable, Subscription } from "rxjs";
import { eventStore } from "../event-store";
import { relayPool } from "../relay-pool";
import { resilientSubscription } from "../subscriptions/many-relays-subscription";
import type { RelayProgress } from "../subscriptions/relay-progress";

/** Follows the filters into the event store for good, and reports how far each relay is. */
export function followIntoStore(
  relays: Observable<readonly string[]>,
  filters: Filter[],
  progress: RelayProgress,
  onError: (error: unknown) => void,
): Subscription {
  return resilientSubscription(relayPool, relays, filters, {
    reconnect: false, // what is rewritten here may have been signed long before it reached the relay
    retryCount: Number.POSITIVE_INFINITY,
    progress,
  }).subscribe({
    next: (event) => eventStore.add(event),
    error: onError,
  });
}
