/*
 * Checks to which thread an event is assigned and who counts as its actor. The sample events refer
 * to each other by id, and a map of them stands in for the event store, so that each case walks
 * from an event up to its root without a relay.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { generateSecretKey, getPublicKey } from "nostr-tools/pure";
import { expect, it } from "vitest";
import { sampleZapReceipt } from "@/events/discussion/sample-zap";
import { sampleEvent } from "@/events/sample-event";
import { notificationActor, notificationThreadKey } from "./notification-events";

const ADA = "a".repeat(64);

const issue = sampleEvent({ kind: 1621 });
const comment = sampleEvent({
  kind: 1111,
  tags: [
    ["K", "1621"],
    ["E", issue.id],
    ["e", issue.id],
  ],
});
const patch = sampleEvent({ kind: 1617, tags: [["t", "root"]] });
/**
 * Each later patch names only the one before it, so the root of the third is found in two steps:
 * third to second, second to first.
 */
const secondPatch = sampleEvent({ kind: 1617, tags: [["e", patch.id, "", "reply"]] });
const thirdPatch = sampleEvent({ kind: 1617, tags: [["e", secondPatch.id, "", "reply"]] });
const unknownId = "f".repeat(64);
/**
 * Two events that answer each other can't both have an id derived from their content, so these ids
 * are set by hand.
 */
const oneOfTwo = sampleEvent({ kind: 1622, tags: [["e", "2".repeat(64), "", "reply"]], id: "1".repeat(64) });
const otherOfTwo = sampleEvent({ kind: 1622, tags: [["e", oneOfTwo.id, "", "reply"]], id: "2".repeat(64) });

const zap = (...tags: string[][]) => sampleEvent({ kind: 9735, tags });

// Each row holds a name, the event and the thread key expected for it. In the circle the walk goes
// from 1… to 2… and back to 1…, which it has already visited, so it gives the id that it began
// with.
it.each<[string, NostrEvent, string | undefined]>([
  ["an issue", issue, issue.id],
  ["a comment", comment, issue.id],
  ["a comment on something without a kind", sampleEvent({ kind: 1111, tags: [["E", issue.id]] }), undefined],
  ["the first patch of a series", patch, patch.id],
  ["a later patch", thirdPatch, patch.id],
  ["a push to a pull request", sampleEvent({ kind: 1619, tags: [["E", issue.id]] }), issue.id],
  [
    "a comment on a text that is no id",
    sampleEvent({
      kind: 1111,
      tags: [
        ["K", "1621"],
        ["E", "x"],
      ],
    }),
    undefined,
  ],
  ["a push to nothing", sampleEvent({ kind: 1619 }), undefined],
  ["a status", sampleEvent({ kind: 1632, tags: [["e", thirdPatch.id, "", "root"]] }), patch.id],
  ["a reply to what nobody knows", sampleEvent({ kind: 1622, tags: [["e", unknownId]] }), unknownId],
  ["a circle of replies", sampleEvent({ kind: 1622, tags: [["e", oneOfTwo.id, "", "root"]] }), oneOfTwo.id],
  ["a zap of a comment", zap(["e", comment.id], ["k", "1111"]), issue.id],
  ["a zap of a comment that doesn't say so", zap(["e", comment.id]), issue.id],
  ["a zap of an issue not at hand", zap(["e", unknownId], ["k", "1621"]), unknownId],
  ["a zap of a note", zap(["e", unknownId], ["k", "1"]), undefined],
  ["a zap of a repository", zap(["e", unknownId], ["a", `30617:${ADA}:garden`]), undefined],
])("finds the thread of %s", (_, event, thread) => {
  // The unknown id is left out on purpose: a walk that reaches it has to stop there and take that
  // id as the root.
  const events = new Map(
    [issue, comment, patch, secondPatch, thirdPatch, oneOfTwo, otherOfTwo].map((each) => [each.id, each]),
  );
  expect(notificationThreadKey(event, (id) => events.get(id))).toBe(thread);
});

it("takes the sender of a zap only from the request that they signed", () => {
  const key = generateSecretKey();
  const receipt = sampleZapReceipt({ sender: key, target: { id: issue.id, pubkey: ADA }, millisats: 21_000 });
  // The added tag stands first and names Ada, so a reader that took the receipt's word for the
  // sender would answer with her key.
  const named = { ...receipt, tags: [["P", ADA], ...receipt.tags] };
  expect(notificationActor(named)).toBe(getPublicKey(key));
});
