/*
 * Checks whether an event is told to be about an issue, patch or pull request when the answer may
 * have to come from a relay. The events referred to are served by a test relay, while the zaps are
 * handed over directly. The fake IndexedDB is imported first, so that it is in place before the
 * other modules are evaluated.
 */
import "fake-indexeddb/auto";
import { EventStore } from "applesauce-core/event-store";
import { expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { startPool, startRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { isGitItemThread } from "./notification-root-kind";

const issue = person("ada").sign({ kind: 1621 });
const note = person("ada").sign({ kind: 1 });
const comment = person("ada").sign({
  kind: 1111,
  tags: [
    ["K", "1621"],
    ["E", issue.id],
  ],
});
const noteComment = person("ada").sign({
  kind: 1111,
  tags: [
    ["K", "1"],
    ["E", note.id],
  ],
});
/**
 * No relay has this id, so a row that uses it can only be answered from the zap's own tags.
 */
const unknownId = "f".repeat(64);

it.each<[string, boolean, string[][]]>([
  ["an issue", true, [["e", issue.id]]],
  ["a comment on an issue", true, [["e", comment.id]]],
  [
    "a comment of which the kind is said",
    true,
    [
      ["e", comment.id],
      ["k", "1111"],
    ],
  ],
  ["a note", false, [["e", note.id]]],
  ["a comment on a note", false, [["e", noteComment.id]]],
  [
    "what is said to be an issue",
    true,
    [
      ["e", unknownId],
      ["k", "1621"],
    ],
  ],
  [
    "a repository",
    false,
    [
      ["e", unknownId],
      ["a", `30617:${issue.pubkey}:garden`],
    ],
  ],
  ["nothing", false, []],
])("tells whether a zap of %s is about an item", async (_, expected, tags) => {
  const relay = await startRelay(issue, note, comment, noteComment);
  const zap = sampleEvent({ kind: 9735, tags });
  // The store is new and empty for each row, so a zapped event that has to be looked at must be
  // fetched.
  expect(await isGitItemThread(zap, new EventStore(), startPool(), [relay.url])).toBe(expected);
});

it("asks relays for no text that isn't an id: they would refuse all that is asked together with it", async () => {
  const relay = await startRelay(issue);
  relay.relay.conduct.refuseRequest = (filters) =>
    filters.some(({ ids }) => ids?.includes("issue 12")) ? "invalid: not an id" : undefined;
  // Both look-ups share this pool and thereby its loader, and neither waits for the other. If
  // "issue 12" went out along with the real id, the relay would refuse both and the second answer
  // would be false too.
  const pool = startPool();
  const answers = ["issue 12", issue.id].map((id) =>
    isGitItemThread(sampleEvent({ kind: 9735, tags: [["e", id]] }), new EventStore(), pool, [relay.url]),
  );
  expect(await Promise.all(answers)).toEqual([false, true]);
});
