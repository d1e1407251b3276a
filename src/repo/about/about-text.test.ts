/*
 * Checks how long nostr ids in a text are shortened and how the source of a clone URL is named.
 */
import { expect, it } from "vitest";
import { cloneUrlSourceLabel, contributorsOf, shortenNostrIdsInText } from "./about-text";

const npub = `npub1${"q".repeat(58)}`;

// The key keeps ten characters in front and four at the end. The last text is cut after 21 + 36 =
// 57 characters.
it.each([
  [`https://site.example/${npub}`, "https://site.example/npub1qqqqq…qqqq"],
  ["npub1short is no key", "npub1short is no key"],
  [`https://site.example/${"a".repeat(60)}`, `https://site.example/${"a".repeat(36)}…`],
])("shortens %s", (text, expected) => {
  expect(shortenNostrIdsInText(text)).toBe(expected);
});

it("tells where a clone URL comes from, unless the open copy gives it", () => {
  const repo = { selectedMaintainer: "ada", confirmedMaintainers: ["ada", "ben"] };
  const provenance = ["ada", "ben", "dmitri"].map((pubkey) => ({
    pubkey,
    createdAt: 1,
    value: `${pubkey}.git`,
  }));
  // Two results are undefined for different reasons: ada is the selected maintainer, and nobody
  // contributed the unknown URL.
  const labels = ["ada.git", "ben.git", "dmitri.git", "unknown.git"].map((url) =>
    cloneUrlSourceLabel(url, contributorsOf(provenance), repo),
  );
  expect(labels).toEqual([undefined, "accepted co-maintainer", "invited repository", undefined]);
});
