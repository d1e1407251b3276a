/*
 * Checks how a text is turned into tags: hashtags from its visible words, "p" and "q" tags from
 * its references, and "imeta" tags from uploads whose address it still contains. Each function is
 * called directly, without building a comment.
 */
import { naddrEncode, neventEncode, noteEncode, nprofileEncode, npubEncode } from "nostr-tools/nip19";
import { expect, it, vi } from "vitest";
import { extractMarkdownHashtags, imetaTagsForContent, referenceTagsFromContent } from "./content-tags";

// The third row has only near misses: a full stop after #docs, a letter, a slash or another #
// before the sign, and raw HTML. In the second row #bold occurs twice but is kept once.
it.each([
  ["Fix #Parser and #io\n\n```\n#notatag\n```\n`#nor this`", ["parser", "io"]],
  ["**#bold** [#label](https://x.example/#anchor) #bold", ["bold", "label"]],
  ["see #docs. a#b x/#y ##z <b title='#raw'>", []],
  ["#日本語 #café", ["日本語", "café"]],
  ["# Heading #one", ["one"]],
])("finds the hashtags a reader sees in %j", (markdown, hashtags) => {
  expect(extractMarkdownHashtags(markdown)).toEqual(hashtags);
});

it("tags the same word alike in every browser's language", () => {
  const inTurkish = vi.spyOn(String.prototype, "toLocaleLowerCase").mockReturnValue("uı");
  expect(extractMarkdownHashtags("#UI")).toEqual(["ui"]);
  inTurkish.mockRestore();
});

it("names people first, then events, each once", () => {
  const [a, b, id] = ["a".repeat(64), "b".repeat(64), "c".repeat(64)];
  const relays = ["wss://relay.example", "wss://other.example"];
  const references = [
    noteEncode(id),
    neventEncode({ id: b, relays, author: a }),
    naddrEncode({ kind: 30617, pubkey: a, identifier: "docs" }),
    nprofileEncode({ pubkey: b, relays }),
    npubEncode(a),
    npubEncode(b),
    "npub1qqqq",
  ];
  // The key is tag name plus value, so the later npub of b is dropped and the relay of its
  // nprofile stays, while the event with the same hex id is kept under "q". The malformed npub
  // fails to decode and adds nothing.
  expect(referenceTagsFromContent(references.map((text) => `nostr:${text}`).join(", "))).toEqual([
    ["p", b, "wss://relay.example"],
    ["p", a],
    ["q", id, ""],
    ["q", b, "wss://relay.example", a],
    ["q", `30617:${a}:docs`, ""],
  ]);
});

it("describes the uploads that are still in the text", () => {
  const upload = (url: string) => [
    ["url", url],
    ["dim", "2x3"],
  ];
  const uploads = [upload("https://m.example/a.png"), upload("https://m.example/b.png")];
  expect(imetaTagsForContent(uploads, "![](https://m.example/b.png)")).toEqual([
    ["imeta", "url https://m.example/b.png", "dim 2x3"],
  ]);
});
