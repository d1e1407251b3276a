// @vitest-environment jsdom
import { renderHook } from "@testing-library/react";
import "fake-indexeddb/auto";
import { expect, it } from "vitest";
import { repoCoordinate } from "@/events/coordinates";
import { eventStore } from "@/nostr/event-store";
import { person } from "../../world/people";
import { useOutboxSummary } from "./use-outbox-summary";

it("names a repository as its pages do, though its issue went to the copy of somebody who calls it otherwise", () => {
  const [ada, ben] = [person("ada"), person("ben")];
  const announce = (author: typeof ada, created_at: number, name: string) => {
    const tags = [
      ["d", "pond"],
      ["name", name],
      ["maintainers", ada.pubkey, ben.pubkey],
    ];
    eventStore.add(author.sign({ kind: 30617, created_at, tags }));
  };
  announce(ada, 100, "Puddle");
  // Ben's announcement is the newer one, 200 against 100, and both list the same two maintainers,
  // so his name for the repository is the one expected.
  announce(ben, 200, "Pond");
  const event = ada.sign({ kind: 1621, tags: [["subject", "Frogs"]] });
  // The issue is addressed to Ada's copy, which she calls "Puddle". A label that took the name
  // from this coordinate's own announcement would read "Puddle: Frogs".
  const groups = [repoCoordinate(ada.pubkey, "pond")];
  const item = { id: event.id, event, createdAt: 0, relayGroupDefs: groups, relays: [], broadlySent: false };
  expect(renderHook(() => useOutboxSummary(item)).result.current?.label).toBe("Pond: Frogs");
});
