/*
 * Checks the private list of git relays from three sides: the decrypted text, an address that
 * somebody typed, and the signed event around the content. Nothing is decrypted here; the parser
 * gets plain text, and the event checks look only at what is public.
 */
import { expect, test } from "vitest";
import { person } from "../../../world/people";
import {
  isValidPrivateGitRelayListEvent,
  normalizePrivateGitServiceAddress,
  parsePrivateGitRelayListPlaintext,
  privateGitRelayListCreatedAt,
} from "./private-git-relay-list";

// Sorting and dropping repeats come after normalizing: the two spellings of b.example differ by a
// slash and become one entry, and a.example moves to the front. An empty array is a valid list.
test("the list names each relay once, in normal form and order", () => {
  const text = '[["g","wss://b.example"],["g","WSS://A.example/git/"],["g","wss://b.example/"]]';
  expect(parsePrivateGitRelayListPlaintext(text)).toEqual(["wss://a.example/git", "wss://b.example"]);
  expect(parsePrivateGitRelayListPlaintext("[]")).toEqual([]);
});

// One bad item fails the list instead of being skipped, so a caller can't take a shortened list
// for the full one and save it over the original.
test.each([
  ["not JSON", "not valid JSON"],
  ['{"g":"wss://a.example"}', "must be an array"],
  ['[["r","wss://a.example"]]', "contains a non-g item"],
  ['[["g","wss://a.example","more"]]', "contains a non-g item"],
  ['[["g","https://a.example"]]', "contains an invalid relay URL"],
  ['[["g","wss://user@a.example"]]', "contains an invalid relay URL"],
  ['[["g","wss://a.example/#"]]', "contains an invalid relay URL"],
  ['[["g","nowhere"]]', "contains an invalid relay URL"],
])("refuses %s as a whole", (text, message) => {
  // The failure field is checked too, because it tells a wrong list from one that the signer could
  // not decrypt.
  expect(() => parsePrivateGitRelayListPlaintext(text)).toThrow(
    expect.objectContaining({ failure: "invalid", message: expect.stringContaining(message) }),
  );
});

// An address that does not start with ws or wss goes through graspServiceWsUrl: https or no scheme
// gives wss, while http gives ws and keeps its port.
test.each([
  [" wss://A.example/relay/ ", "wss://a.example/relay"],
  ["git.example/team", "wss://git.example/team"],
  ["https://git.example", "wss://git.example"],
  ["http://git.example:8080", "ws://git.example:8080"],
])("a typed %s is taken for %s", (typed, url) => {
  expect(normalizePrivateGitServiceAddress(typed)).toBe(url);
});
// The "#" is refused here as in a stored list, since both end in the same URL check.
test.each(["ftp://git.example", "", "wss://a.example/#x"])("a typed %o is refused", (typed) => {
  expect(() => normalizePrivateGitServiceAddress(typed)).toThrow();
});

test("only what its owner signed, without a word in public, counts as the list", () => {
  const ada = person("ada");
  // The content need not decrypt to anything for these checks. The last one changes this object in
  // place, so it has to stay last.
  const list = ada.sign({ kind: 10318, content: "…" });
  expect(isValidPrivateGitRelayListEvent(list, ada.pubkey)).toBe(true);
  expect(isValidPrivateGitRelayListEvent(list, person("ben").pubkey)).toBe(false);
  // Signed after the tag was put in, so its signature holds and the tag alone makes it fail.
  const tagged = ada.sign({ kind: 10318, content: "…", tags: [["g", "wss://a.example"]] });
  expect(isValidPrivateGitRelayListEvent(tagged, ada.pubkey)).toBe(false);
  // The verdict that was remembered on the object doesn't cover a change made since.
  expect(privateGitRelayListCreatedAt(Object.assign(list, { content: "other" }), ada.pubkey)).toBe(0);
});
