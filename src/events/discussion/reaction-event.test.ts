import { expect, it } from "vitest";
import { isDeletedByAuthor } from "@/events/authority/author-deletions";
import { sampleEvent } from "@/events/sample-event";
import { DeletionRequestFactory } from "./deletion-request";
import { ReactionFactory } from "./reaction-event";
import { ZapRequestFactory } from "./zap-events";

const owner = "a".repeat(64);
const repository = sampleEvent({ kind: 30617, pubkey: owner, tags: [["d", "docs"]] });

it("deletes events, telling each kind once", async () => {
  const events = [1111, 1111, 7].map((kind) => sampleEvent({ kind }));
  const [a, b, c] = events.map((event) => event.id);
  const request = await DeletionRequestFactory.forEvents(events);
  expect(request.tags).toEqual([
    ["e", a],
    ["k", "1111"],
    ["e", b],
    ["e", c],
    ["k", "7"],
    ["alt", "Deletion request for 3 events"],
  ]);
});

it("deletes a repository that was announced by a device whose clock runs ahead", async () => {
  const announcement = sampleEvent({ kind: 30617, pubkey: owner, created_at: 4e9, tags: [["d", "docs"]] });
  const request = await DeletionRequestFactory.forRepository(announcement);
  expect([request.created_at, request.tags[0]]).toEqual([4e9, ["a", `30617:${owner}:docs`]]);
});

it("lets the name of a repository be used again whose branches were dated in the year 2096", async () => {
  const stateOf = (created_at: number) =>
    sampleEvent({ kind: 30618, pubkey: owner, created_at, tags: [["d", "docs"]] });
  const [ahead, before, next] = [stateOf(4e9), stateOf(1000), stateOf(3e9)];
  const drafts = await Promise.all(DeletionRequestFactory.forBranches(repository, ahead));
  const requests = drafts.map((draft) => sampleEvent({ pubkey: owner, ...draft }));
  // Some devices never heard of the later one.
  expect([ahead, before, next].map((event) => isDeletedByAuthor(event, requests))).toEqual([
    true,
    true,
    false,
  ]);
});

it("stars a repository and asks for an invoice under its address", async () => {
  const address = ["a", `30617:${owner}:docs`];
  const star = await ReactionFactory.create(repository);
  expect([star.content, star.tags]).toEqual([
    "+",
    [["e", repository.id], ["p", owner], address, ["k", "30617"]],
  ]);
  const zap = await ZapRequestFactory.event(repository, 21_000, ["wss://a.example", "wss://b.example"], {
    message: "Hi",
  });
  expect([zap.content, zap.tags]).toEqual([
    "Hi",
    [
      ["amount", "21000"],
      ["relays", "wss://a.example", "wss://b.example"],
      ["k", "30617"],
      ["e", repository.id],
      address,
      ["p", owner],
    ],
  ]);
});
