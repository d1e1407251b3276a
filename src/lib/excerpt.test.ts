/*
 * Pins how Markdown is shortened to plain text: the table covers the opening words, the later
 * tests cover length limits and cuts, with Nostr references built by the real encoders so that
 * they decode.
 */
import { neventEncode, npubEncode } from "nostr-tools/nip19";
import { expect, test } from "vitest";
import { excerptOf, firstRows, firstWords } from "./excerpt";

test.each([
  ["> **Yes**, see [the manual](https://a.example/b_c) and `__init__`", "Yes, see the manual and __init__"],
  ["\n```ts\nconst a = b * c * d;\n```", "const a = b * c * d;"],
  ["## 1. *What* fails", "1. What fails"],
  ["- [x] _done_ in snake_case_names", "done in snake_case_names"],
  ["![a roof](https://a.example/roof.png)", "a roof"],
  ["![](https://a.example/roof.png)\n\nAs you see", "As you see"],
  ["* **[Linked](https://a.example)**", "Linked"],
  ["\n  \n Yes \nNo", "Yes"],
  [" ", ""],
])("%j begins with the words %j", (markdown, words) => {
  expect(firstWords(markdown)).toBe(words);
});

test("an excerpt counts a person for a name, and ends in no half of an emoji", () => {
  const npub = `nostr:${npubEncode("ab".repeat(32))}`;
  expect(excerptOf(`Thanks ${npub}!`)).toBe("Thanks npub14w46h…!");
  expect(excerptOf(`Same as nostr:${neventEncode({ id: "9b".repeat(32) })}`)).toBe("Same as #9b9b9b9b");
  // The emoji takes two UTF-16 units, at 119 and 120, so a cut after 120 units would leave half of
  // it.
  expect(excerptOf(`${"a".repeat(119)}😀`)).toBe(`${"a".repeat(119)}…`);
  expect(excerptOf(`${npub} `.repeat(1_000)).length).toBeLessThan(200);
});

test("the first rows of a text are lines of it, or a part of an endless one", () => {
  // The blank line counts as one of the three rows, and the last row keeps its line feed.
  expect(firstRows("one\n\nthree\nfour", 3)).toBe("one\n\nthree\n");
  expect(firstRows("one\ntwo", 5)).toBe("one\ntwo");
  // Without a line feed, counting rows alone would return all million characters.
  expect(firstRows("a".repeat(1_000_000), 10).length).toBeLessThan(2_000);
});
