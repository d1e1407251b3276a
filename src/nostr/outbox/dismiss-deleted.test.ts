/*
 * Two events signed by ada stand in the queue; ben asks to delete one of them and ada the other.
 * Only the deletion signed by an event's own author may lead to a dismiss call.
 */
import "fake-indexeddb/auto";
import { BehaviorSubject } from "rxjs";
import { expect, test, vi } from "vitest";
import { person } from "../../../world/people";
import { eventStore } from "../event-store";
import { dismissDeletedItems } from "./dismiss-deleted";
import type { OutboxItem } from "./outbox-item";

test("what its author deletes is sent no further, whatever strangers say", async () => {
  const [ada, ben] = [person("ada"), person("ben")];
  const items = ["kept", "deleted"].map((content): OutboxItem => {
    const event = ada.sign({ kind: 1111, content });
    return { id: event.id, event, broadlySent: false, relays: [], createdAt: 1, relayGroupDefs: [] };
  });
  const [kept, deleted] = items.map(({ id }) => id);
  const dismiss = vi.fn(async () => {});
  const watching = dismissDeletedItems({ items$: new BehaviorSubject(items), dismiss });
  for (const [author, id = ""] of [[ben, kept] as const, [ada, deleted] as const]) {
    eventStore.add(author.sign({ kind: 5, tags: [["e", id]] }));
  }
  await vi.waitFor(() => expect(dismiss).toHaveBeenCalled());
  // The whole list of calls is compared, so a dismissal of the event that ben named would fail
  // here as well.
  expect(dismiss.mock.calls).toEqual([[deleted]]);
  watching.unsubscribe();
});
