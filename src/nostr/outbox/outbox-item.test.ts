/*
 * Pins down the rules by which an outbox item changes, without storage, network or clock: the time
 * is passed in as a number. Items are built by `itemWith`, changed by relay answers or newly
 * resolved groups, and then read back as relay entries, as `broadlySent` or as a status word. The
 * tables set out which answers count as delivery, which lead to a retry, and what a person gets to
 * see for each mixture of relay states.
 */
import { expect, test } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import {
  computeBroadlySent,
  deliveryStatusOf,
  type OutboxItem,
  type OutboxRelayEntry,
  outboxItemStatus,
  withAnswer,
  withResolvedGroups,
} from "./outbox-item";
import { fixedRelayGroupId, type RelayGroupId, readRelayGroupId } from "./relay-group-id";

const event = sampleEvent({ kind: 1 });
/**
 * Fills in what a case leaves out: relays are named r0, r1 and so on, are pending, and serve all
 * groups of the item. `broadlySent` is computed as in real items, so a case can't contradict
 * itself.
 */
function itemWith(
  relays: Partial<OutboxRelayEntry>[],
  relayGroupDefs: RelayGroupId[] = ["index-relays"],
): OutboxItem {
  const entries = relays.map(
    (relay, i): OutboxRelayEntry => ({
      url: `wss://r${i}.example`,
      groups: relayGroupDefs,
      status: "pending",
      message: "",
      attempts: [],
      ...relay,
    }),
  );
  const broadlySent = computeBroadlySent(entries, relayGroupDefs);
  return { id: event.id, event, broadlySent, relays: entries, createdAt: 1, relayGroupDefs };
}

test("the same relays give the same group id, and it reads back", () => {
  // Two spellings of b and a different order must come to the same id, since groups are compared
  // by their id alone.
  const id = fixedRelayGroupId(["wss://B.example/", "wss://a.example", "wss://b.example"]);
  expect(id).toBe(fixedRelayGroupId(["wss://a.example", "wss://b.example"]));
  const relays = ["wss://a.example", "wss://b.example"];
  expect(readRelayGroupId(id ?? "fixed-relays:")).toEqual({ type: "fixed", relays });
  expect(fixedRelayGroupId([])).toBeUndefined();
  // Broken in three ways: no JSON at all, JSON that is no list, and a list that holds no strings.
  // Each reads as a group without relays instead of throwing.
  for (const broken of ["%", "5", "[5]"])
    expect(readRelayGroupId(`fixed-relays:${broken}`)).toEqual({ type: "fixed", relays: [] });
});

const author = `outbox:${"a".repeat(64)}` as const;
const reader = `inbox:${"b".repeat(64)}` as const;
// The columns are the item's groups, those with a relay that accepted, and the outcome. An
// author's group and the fallback relays are joined only if both are present: with fallback and
// reader alone, a success at the reader's relay leaves fallback unserved, hence false. The prefix
// "best-effort:" hides "outbox:", so such a group joins nothing.
test.each<[string, RelayGroupId[], RelayGroupId[], boolean]>([
  ["the author's relays or the fallback relays do", [author, "fallback-relays"], ["fallback-relays"], true],
  ["one of them is needed", [author, "fallback-relays"], [], false],
  ["fallback relays alone are a group like any other", ["fallback-relays", reader], [reader], false],
  ["every other group needs a relay of its own", [author, "fallback-relays", reader], [author], false],
  ["best effort never counts", [author, `best-effort:${reader}`], [author], true],
  [
    "an author's relays behind best effort don't stand in",
    [`best-effort:${author}`, "fallback-relays"],
    [`best-effort:${author}`],
    false,
  ],
  ["nothing is needed when all is best effort", [`best-effort:${reader}`], [], true],
])("broadly sent: %s", (_, groups, accepted, expected) => {
  // Each accepted group gets a relay of its own; the other groups have no relay at all.
  const relays: Partial<OutboxRelayEntry>[] = accepted.map((group) => ({
    groups: [group],
    status: "success",
  }));
  expect(itemWith(relays, groups).broadlySent).toBe(expected);
});

// "duplicate" and "replaced" count as success although the relay said no, because it has the event
// or a newer one. Only the fields that matter to a row are listed.
test.each<[{ ok: boolean; message?: string }, Partial<OutboxRelayEntry>]>([
  [{ ok: true }, { status: "success", message: "OK" }],
  [
    { ok: true, message: "" },
    { status: "success", message: "" },
  ],
  [
    { ok: false, message: "duplicate: have it" },
    { status: "success", message: "duplicate" },
  ],
  [
    { ok: false, message: "replaced: have newer event" },
    { status: "success", message: "outdated" },
  ],
  [
    { ok: false, message: "blocked: no" },
    { status: "permanent", permanentReason: "blocked" },
  ],
  [{ ok: false, message: "restricted: not allowed" }, { permanentReason: "restricted relay" }],
  [{ ok: false, message: "the power is off" }, { permanentReason: "proof of work required" }],
  [
    { ok: false, message: "rate-limited: wait" },
    { status: "retrying", transientSubkind: "rate-limit" },
  ],
  [
    { ok: false, message: "ECONNREFUSED" },
    { status: "retrying", transientSubkind: "connection-timeout" },
  ],
  [
    { ok: false, message: "Timeout" },
    { status: "retrying", transientSubkind: "publish-timeout" },
  ],
  [
    { ok: false, message: "auth-required: who?" },
    { status: "failed", message: "auth-required: who?" },
  ],
  [{ ok: false }, { status: "failed", message: "unknown error" }],
])("the answer %j", (answer, expected) => {
  expect(withAnswer(itemWith([{}]), "wss://r0.example", answer, 100).relays[0]).toMatchObject(expected);
});

test("three retries, each later than the one before; what was accepted stays accepted", () => {
  let item = itemWith([{}]);
  const answer = (ok: boolean) => {
    // The clock stands at 100 throughout, so the due times show the bare delays.
    item = withAnswer(item, "wss://r0.example", { ok, message: ok ? "" : "Timeout" }, 100);
    return [item.relays[0]?.status, item.relays[0]?.retryAfter];
  };
  // 100 + 65, 100 + 300 and 100 + 3600 seconds. The fourth failure finds no delay left in the list
  // and ends as failed; its 3700 is merely left over from the third.
  expect([answer(false), answer(false), answer(false), answer(false)]).toEqual([
    ["retrying", 165],
    ["retrying", 400],
    ["retrying", 3700],
    ["failed", 3700],
  ]);
  // A late acceptance still counts after the item has failed, while a refusal after success is
  // ignored.
  expect([answer(true)[0], answer(false)[0]]).toEqual(["success", "success"]);
});

test("what a relay says last is what counts", () => {
  const url = "wss://r0.example";
  // Leaves the entry retrying with the subkind "publish-timeout", which the next answer has to
  // clear.
  const silent = withAnswer(itemWith([{}]), url, { ok: false, message: "Timeout" }, 100);
  const [relay] = withAnswer(silent, url, { ok: false, message: "invalid: too large" }, 200).relays;
  expect(relay).toMatchObject({ status: "failed", message: "invalid: too large" });
  expect(relay).not.toHaveProperty("transientSubkind"); // or it would be sent again with each new network
});

test("a relay in two groups serves both; looking groups up again never takes one away", () => {
  const groups: RelayGroupId[] = ["index-relays", "git-index"];
  const both = new Map(groups.map((group) => [group, ["wss://x.example"]]));
  // One entry with both groups, not two entries, so the event is sent there once and a single
  // acceptance serves both.
  const item = withResolvedGroups(itemWith([], groups), both);
  expect(item.relays).toMatchObject([{ url: "wss://x.example", groups }]);
  expect(withAnswer(item, "wss://x.example", { ok: true }, 1).broadlySent).toBe(true);
  // The very same object comes back when nothing is new, which `toBe` checks.
  expect(withResolvedGroups(item, new Map())).toBe(item);
});

// An entry with `groups: []` counts for no group: its success shows that a relay has the event,
// yet the item's group "index-relays" stays unserved. That is how the "partial" rows come about.
// In the last row the successful relay does serve the group, so the failed one beside it no longer
// matters.
test.each<[string, OutboxItem, string, string]>([
  ["looking up relays", { ...itemWith([]), resolving: true }, "pending", "publishing"],
  ["no relay found", itemWith([]), "no relay known", "no relay known"],
  ["sent to some", itemWith([{ groups: [], status: "success" }, {}]), "partial", "partial"],
  [
    "taken by all, but a group has no relay yet",
    itemWith([{ groups: [], status: "success" }]),
    "partial",
    "partial",
  ],
  [
    "taken by one, refused by the relay of another group",
    itemWith([{ groups: [], status: "success" }, { status: "permanent" }]),
    "partial",
    "partial",
  ],
  ["waiting to retry", itemWith([{ status: "retrying" }, { status: "failed" }]), "pending", "publishing"],
  ["refused by all", itemWith([{ status: "permanent" }]), "permanent", "failed"],
  ["refused and failed", itemWith([{ status: "permanent" }, { status: "failed" }]), "failed", "failed"],
  ["done", itemWith([{ status: "success" }, { status: "failed" }]), "success", "broadly-published"],
])("status while %s", (_, item, forPage, forBadge) => {
  expect([outboxItemStatus(item), deliveryStatusOf(item)]).toEqual([forPage, forBadge]);
});
