/*
 * Checks how author and committer tags become a git identity, and which time counts as the one of
 * writing.
 */
import { expect, test } from "vitest";
import { patchEvent } from "./patch-event";
import { patchAuthorTimestamp, patchIdentity } from "./patch-identity";

const patch = (content: string, ...tags: string[][]) =>
  patchEvent({ id: "1", pubkey: "2", kind: 1617, created_at: 3, sig: "", content, tags });

// Offsets without four digits are minutes: -300 is five hours west, so "-0500". More than 99
// hours, or no number, gives "+0000", but a time beyond the safe integers voids the identity.
test.each([
  [["Ada", "a@b", "1700000000", "+0130"], "Ada <a@b> 1700000000 +0130"],
  [["Ada", "a@b", "1700000000", "-300"], "Ada <a@b> 1700000000 -0500"],
  [["Ada", "a@b", "1700000000", "330"], "Ada <a@b> 1700000000 +0530"],
  [["Ada", "a@b", "1700000000", "0"], "Ada <a@b> 1700000000 +0000"],
  [["Ada", "a@b", "1700000000", "noon"], "Ada <a@b> 1700000000 +0000"],
  [["Ada", "a@b", "1700000000", "999999999"], "Ada <a@b> 1700000000 +0000"],
  [["Ada", "", " 17.5"], "Ada <> 17 +0000"],
  [["Ada", "a@b", ""], undefined],
  [["Ada", "a@b", "99999999999999999999"], undefined],
  [["", "a@b", "1700000000"], undefined],
])("reads the identity %j", (tag, expected) => {
  const read = patchIdentity(patch("", ["committer", ...tag]), "committer");
  expect(read && `${read.name} <${read.email}> ${read.timestamp} ${read.timezone}`).toBe(expected);
});

// A time of 0 counts as missing, so the mail's date is next: 23:13:20 at +0100 is 22:13:20 UTC.
// Where that is no date either, the event's created_at of 3 remains.
test.each([
  [["author", "", "", "1700000000"], "", 1_700_000_000],
  [["author", "Ada", "", "0"], "From: A <a@b>\nDate: Tue, 14 Nov 2023 23:13:20 +0100\n", 1_700_000_000],
  [["author", "Ada", "", "soon"], "Date: soon\n", 3],
])("a patch with %j and %j was written at %i", (tag, content, expected) => {
  expect(patchAuthorTimestamp(patch(content, tag))).toBe(expected);
});
