import type { IEventStore, Model } from "applesauce-core/event-store";

/** What a model is given: the toolkit's type leaves open whether the store answers at once. */
type AnyStore = Parameters<Model<unknown>>[0];

/** This client's only kind of store does. */
export function synchronous(store: AnyStore): IEventStore {
  return store as IEventStore;
}
