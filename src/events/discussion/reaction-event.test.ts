/*
 * Checks the events that act on others: deletion requests, stars and zap requests. The deletion
 * tests go beyond tags for repositories: the draft is made into an event and handed to
 * isDeletedByAuthor, so what is written and how it is read are tested together.
 */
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
  // A "k" tag follows the first event of its kind, so the second 1111 adds only its "e" tag.
  expect(request.tags).toEqual([
    ["e", a],
    ["k", "1111"],
    ["e", b],
    ["e", c],
    ["k", "7"],
    ["alt", "Deletion request for 3 events"],
  ]);
});

// The request names the announcement by address, which doesn't cover the branch state. Only a
// state dated ahead, as 4e9 is, gets an "e" tag of its own and goes too. In the last row the
// request itself takes the date 4e9, as it may not be older than the announcement.
it.each<[what: string, announced: number, signed: number, goes: boolean]>([
  ["leaves colleagues what somebody signed of the branches", 1000, 2000, false],
  ["frees the name where branches were dated in the year 2096", 1000, 4e9, true],
  ["reaches an announcement from a device whose clock runs ahead", 4e9, 2000, false],
])("the deletion of a repository %s", async (_, announced, signed, goes) => {
  const tags = [["d", "docs"]];
  const announcement = sampleEvent({ kind: 30617, pubkey: owner, created_at: announced, tags });
  const state = sampleEvent({ kind: 30618, pubkey: owner, created_at: signed, tags });
  // A new announcement under the same name has to outlive the request. The request is dated now or
  // 4e9, so this one is dated 3e9 + 1 or 4e9 + 1, later in both cases.
  const next = sampleEvent({ kind: 30617, pubkey: owner, created_at: Math.max(announced, 3e9) + 1, tags });
  const draft = await DeletionRequestFactory.forRepository(announcement, state);
  const requests = [sampleEvent({ pubkey: owner, ...draft })];
  const isDeleted = [announcement, state, next].map((event) => isDeletedByAuthor(event, requests));
  expect(isDeleted).toEqual([true, goes, false]);
});

it("stars a repository and asks for an invoice under its address", async () => {
  const address = ["a", `30617:${owner}:docs`];
  const star = await ReactionFactory.create(repository);
  // The star names both the version, by id, and the repository, by an address that stays the same
  // when the announcement is replaced.
  expect([star.content, star.tags]).toEqual([
    "+",
    [["e", repository.id], ["p", owner], address, ["k", "30617"]],
  ]);
  // The amount goes into its tag as text without conversion, and both relays share a single tag.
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
