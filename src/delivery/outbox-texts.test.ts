/*
 * Checks the wording of the outbox: what an item is said to be about and where it links, and how
 * one relay or all of them are said to stand. Sample events that refer to each other by id form a
 * small thread, and a lookup over them takes the place of the event store. The tables then run
 * real events, failure messages and status lists through the exported functions.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { neventEncode, npubEncode } from "nostr-tools/nip19";
import { expect, test } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import type { OutboxRelayEntry } from "@/nostr/outbox/outbox-item";
import { deliveryText, describeOutboxItem, outboxKindLabel, relayStatusText } from "./outbox-texts";

/**
 * The expected paths are built with this pubkey, so it has to be the one that sampleEvent gives to
 * its events.
 */
const pubkey = "a".repeat(64);
const coordinate = `30617:${pubkey}:garden` as const;
const announcement = sampleEvent({ kind: 30617, tags: [["d", "garden"]] });
const issue = sampleEvent({ kind: 1621, tags: [["subject", "Fix"]] });
/**
 * The uppercase E tag names the root of the thread, which is how the comment comes to read "re:
 * Fix".
 */
const comment = sampleEvent({ kind: 1111, tags: [["E", issue.id]], content: "Yes" });
/**
 * The first e tag points to an event that is not known. The expected text is about the issue, so
 * the last tag has to be the one that counts.
 */
const plus = sampleEvent({
  kind: 7,
  tags: [
    ["e", "f".repeat(64)],
    ["e", issue.id],
  ],
});
const events = [announcement, issue, comment, plus];
/**
 * The name differs from the identifier "garden", so the expected labels show that the looked-up
 * name is preferred.
 */
const known = {
  getEvent: (id: string) => events.find((event) => event.id === id),
  getRepositoryName: () => "The Garden",
};
const about = (kind: number, target: NostrEvent, content = "") =>
  sampleEvent({ kind, tags: [["e", target.id, "", "root"]], content });
const pathOf = ({ id, kind }: NostrEvent) => `/${neventEncode({ id, author: pubkey, kind })}`;
/**
 * Not among the events above, so a status that refers to it finds nothing and gets no summary.
 */
const unknownIssue = sampleEvent({ kind: 1621 });

test.each<[string, NostrEvent, string | undefined, NostrEvent?]>([
  ["an issue", issue, "Fix"],
  ["a cover note", about(1624, issue), 'cover note on "Fix"'],
  ["a comment", comment, "re: Fix"],
  ["a status", about(1632, issue), "Fix"],
  ["a reaction", plus, '+ on "Fix"'],
  ["a reaction to a comment", about(7, comment, "🌱"), '🌱 on "re: Fix"'],
  ["a deleted reaction", about(5, plus), 'delete "+ on "Fix""', plus],
  ["a deleted comment", about(5, comment), 'delete "re: Fix"', comment],
  ["a status of something unknown", about(1632, unknownIssue), undefined],
  ["a profile", sampleEvent({ kind: 0 }), undefined],
])("%s is described, and leads to what it is about", (_what, event, text, target = event) => {
  // The first group is no repository coordinate, so the name is found only if such groups are
  // skipped.
  const summary = describeOutboxItem({ event, relayGroupDefs: ["fallback-relays", coordinate] }, known);
  // Rows without a text expect undefined. The link leads to the event itself unless a fourth entry
  // names another, as the deletions do with the event they delete.
  expect(summary).toEqual(text && { label: `The Garden: ${text}`, path: pathOf(target) });
});

test("a star and a followed list name no repository first", () => {
  // A repository group is passed here too, yet neither label may begin with "The Garden: ".
  const describe = (event: NostrEvent) => describeOutboxItem({ event, relayGroupDefs: [coordinate] }, known);
  const star = about(7, announcement, "+");
  expect(describe(star)).toEqual({ label: "+ The Garden", path: pathOf(star) });
  expect(describe(sampleEvent({ kind: 10018 }))).toEqual({
    label: "Followed Repos list",
    path: `/${npubEncode(pubkey)}?tab=followed`,
  });
  expect(outboxKindLabel(31337)).toBe("Kind 31337");
});

test.each<[Partial<OutboxRelayEntry> & Pick<OutboxRelayEntry, "status">, string]>([
  [{ status: "success", message: "duplicate" }, "already stored"],
  [{ status: "success", message: "outdated" }, "has a later version"],
  [{ status: "permanent", permanentReason: "paid relay" }, "paid relay"],
  [{ status: "retrying" }, "rate limited"],
  [{ status: "failed", message: "Timeout" }, "no response"],
  [{ status: "failed", message: "connection refused" }, "connection failed"],
  [{ status: "failed", message: "net::err_name_not_resolved" }, "connection timeout"],
  [{ status: "failed", message: "auth-required: sign in" }, "auth required"],
  [{ status: "failed", message: "auth-required: this connection has not signed in" }, "auth required"],
  [{ status: "failed", message: "error: could not connect to the database" }, "relay error"],
  [{ status: "failed", message: "" }, "failed"],
])("a relay at %o reads %o", (relay, text) => {
  // The row is spread last and overrides the blanks, so it states only the fields that matter. The
  // retrying row has no subkind and thereby checks the default.
  expect(relayStatusText({ url: "", groups: [], message: "", attempts: [], ...relay })).toBe(text);
});

test.each<[OutboxRelayEntry["status"][], boolean, string]>([
  [[], false, "no relay known"],
  [["success", "success", "retrying", "retrying", "failed"], false, "publishing... (2/5)"],
  [["failed", "permanent"], false, "failed (0/2)"],
  [["success", "permanent"], false, "published (1/2)"], // such as: all but the addressee's own relay took it
  [["success", "retrying"], true, "published"],
])("an event whose relays are at %o, broadly sent: %o, reads %o", (statuses, broadlySent, text) => {
  // Only the statuses vary. Two successes among five relays, with two still retrying, give
  // "publishing... (2/5)".
  const relays = statuses.map((status) => ({ url: "", groups: [], message: "", attempts: [], status }));
  expect(deliveryText({ id: "", event: issue, createdAt: 0, relayGroupDefs: [], relays, broadlySent })).toBe(
    text,
  );
});
