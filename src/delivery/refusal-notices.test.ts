/*
 * Plays the outbox for tellOfRefusals and counts its toasts. The store is replaced by a bare
 * BehaviorSubject, and each change emits a new list that the subscriber compares with the one
 * before. The item first fails for want of a network, then is sent again and refused by both
 * relays.
 */
import { expect, test, vi } from "vitest";
import { outboxStore } from "@/nostr/outbox/outbox";
import {
  type OutboxItem,
  withAnswer,
  withRelayInFlight,
  withResolvedGroups,
} from "@/nostr/outbox/outbox-item";
import { person } from "../../world/people";
import { tellOfRefusals } from "./refusal-notices";

/**
 * vi.mock factories run before the imports, so the mock they hand out has to be hoisted as well.
 */
const toast = vi.hoisted(() => vi.fn<(fields: { title: string }) => void>());
vi.mock("@/ui/feedback/toast-store", () => ({ toast }));
vi.mock("@/nostr/outbox/outbox", async () => {
  const { BehaviorSubject } = await import("rxjs");
  return { outboxStore: { items$: new BehaviorSubject([]) } };
});

test("a day without a network is no refusal; what relays then say is one, once all have spoken", () => {
  const event = person("ada").sign({ kind: 1 });
  const [home, paid] = ["wss://home.example/", "wss://paid.example/"];
  const draft: OutboxItem = {
    ...{ id: event.id, event, createdAt: 1, broadlySent: false, relays: [] },
    relayGroupDefs: ["fallback-relays"],
  };
  const { items$ } = outboxStore;
  // Has to come before tellOfRefusals: pairwise needs a first list, which the subject replays on
  // subscribing.
  items$.next([withResolvedGroups(draft, new Map([["fallback-relays", [home, paid]]]))]);
  tellOfRefusals();
  const change = (apply: (item: OutboxItem) => OutboxItem) => items$.next(items$.value.map(apply));
  const answer = (url: string, message: string) =>
    change((item) => withAnswer(item, url, { ok: false, message }, 1));
  for (let i = 0; i < 4; i++) for (const url of [home, paid]) answer(url, "WebSocket connection failed");
  expect(toast).not.toHaveBeenCalled();

  for (const url of [home, paid]) change((item) => withRelayInFlight(item, url, 2));
  // The other relay is still in flight, and isRefused waits until none is.
  answer(paid, "restricted: members only");
  expect(toast).not.toHaveBeenCalled();
  answer(home, "blocked: not today");
  expect(toast).toHaveBeenCalledOnce();
});
