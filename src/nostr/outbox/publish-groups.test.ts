/*
 * Checks which relay groups publicationGroups adds for an event kind, and that an index group
 * already among the extras isn't added twice.
 */
import { expect, test } from "vitest";
import { publicationGroups } from "./publish-groups";
import type { RelayGroupId } from "./relay-group-id";

const pubkey = "a".repeat(64);
test.each<[number, RelayGroupId[], string[]]>([
  [1621, [], []],
  [10002, ["fixed-relays:x"], ["fixed-relays:x", "index-relays"]],
  [10063, [], ["best-effort:index-relays"]],
  [0, ["best-effort:index-relays"], ["best-effort:index-relays"]],
  [30617, [], ["git-index"]],
  [30617, ["git-index"], ["git-index"]],
  [10317, [], ["index-relays", "git-index"]],
])(
  "kind %i, sent to %j as well, goes to the author's and the fallback relays and %j",
  (kind, extra, others) => {
    // Order counts here: extras come before added index groups, as in the row for kind 10002.
    expect(publicationGroups({ kind, pubkey }, extra)).toEqual([
      `outbox:${pubkey}`,
      "fallback-relays",
      ...others,
    ]);
  },
);
