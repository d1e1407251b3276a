/*
 * Checks how a list that people keep about themselves gets its next version, for follows and for
 * relays. The first test runs whole events through nextListVersion with the edits for people. The
 * table after it applies the relay edits to bare tags, since a TagsEdit is a plain function from
 * old tags to new ones.
 */
import { expect, test } from "vitest";
import { FOLLOW_LIST_KIND, RELAY_LIST_KIND } from "../event-kinds";
import { sampleEvent } from "../sample-event";
import { nextListVersion, type TagsEdit, withoutPerson, withPerson } from "./own-list";
import { withoutRelay, withRelay } from "./relay-list-edits";

// The "t" tag, the relay beside ben and the content stand for what a client may not understand but
// must not lose.
test("a rewrite carries over what it does not change, and is newer than what it replaces", () => {
  const current = sampleEvent({
    kind: FOLLOW_LIST_KIND,
    created_at: 4_000_000_000, // written by a device whose clock runs ahead
    tags: [
      ["p", "ada"],
      ["t", "git"],
      ["p", "ben", "wss://relay.example"],
    ],
    content: "sealed",
  });
  // Ada was first and moves to the end. The time is one second past the old one, not the present,
  // as a version with an earlier time would lose against the list it replaces.
  expect(nextListVersion(FOLLOW_LIST_KIND, current, withPerson("ada"))).toEqual({
    kind: FOLLOW_LIST_KIND,
    created_at: 4_000_000_001,
    tags: [
      ["t", "git"],
      ["p", "ben", "wss://relay.example"],
      ["p", "ada"],
    ],
    content: "sealed",
  });
  // Ben is found by key alone, although his tag also has a relay: three tags become two.
  expect(nextListVersion(FOLLOW_LIST_KIND, current, withoutPerson("ben")).tags).toHaveLength(2);
  // Tags of one kind of list written under another would wipe out the real list, so a mismatch
  // throws before the edit runs.
  expect(() => nextListVersion(RELAY_LIST_KIND, current, withPerson("ada"))).toThrow("kind");
});

/**
 * The form with the final slash is what a URL parser writes for a bare host, and so what the edits
 * write.
 */
const relay = "wss://relay.example/";
// Each row has a title, the tags before, the edit and the tags after. No marker means both uses,
// so adding the missing use removes the marker, and taking one use from an unmarked tag leaves the
// other as its marker.
test.each<[string, string[][], TagsEdit, string[][]]>([
  ["a new inbox", [], withRelay("wss://relay.example", "read"), [["r", relay, "read"]]],
  [
    "an outbox that becomes an inbox too",
    [["r", "wss://relay.example", "write"]],
    withRelay(relay, "read"),
    [["r", relay]],
  ],
  [
    "an inbox added again",
    [["r", relay, "read"]],
    withRelay("WSS://relay.example:443", "read"),
    [["r", relay, "read"]],
  ],
  [
    "an outbox taken from one used for both",
    [["r", relay]],
    withoutRelay(relay, "write"),
    [["r", relay, "read"]],
  ],
  [
    "the last use taken away",
    [
      ["r", relay, "read"],
      ["r", "wss://b.example/"],
    ],
    withoutRelay(relay, "read"),
    [["r", "wss://b.example/"]],
  ],
  [
    "a relay whose address ends with a slash, by the name that pages show",
    [
      ["r", "wss://b.example/mail/"],
      ["r", "wss://b.example/mail/", "write"],
    ],
    withoutRelay("wss://b.example/mail", "write"),
    [["r", "wss://b.example/mail/", "read"]],
  ],
  [
    "the same relay added for another use",
    [["r", "wss://b.example/mail/", "write"]],
    withRelay("wss://b.example/mail", "read"),
    [["r", "wss://b.example/mail/"]],
  ],
  [
    "a use that the relay does not have",
    [["r", relay, "write"]],
    withoutRelay(relay, "read"),
    [["r", relay, "write"]],
  ],
])("%s", (_, before, edit, after) => {
  expect(edit(before)).toEqual(after);
});
