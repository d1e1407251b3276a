/*
 * Checks the way from typed text to references: where a trigger is found, how far the replaced
 * word reaches, which shorthands and bare references are rewritten, and how suggestions are
 * ranked. Texts are written with a "|" for the caret, which withCaret takes out before the code
 * under test sees them. The sample items and the three small finder functions are shared by the
 * rows of the rewriting table.
 */
import { neventEncode, npubEncode } from "nostr-tools/nip19";
import { expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import type { ItemSummary } from "@/events/threads/current-item-state";
import { prefixBareReferences, type Replacement, replaceInText } from "../composer/text-edits";
import { rewriteIssueShorthands } from "./issue-shorthands";
import { suggestItemReferences } from "./item-suggestions";
import { endOfWord, findMentionTrigger } from "./mention-trigger";

/** The caret is where the "|" stands. */
function withCaret(marked: string): [text: string, caret: number] {
  // The index of the mark is also the caret's offset once the mark is gone, because nothing before
  // it changes. Only the first "|" is removed, so a text needs exactly one.
  const caret = marked.indexOf("|");
  return [marked.replace("|", ""), caret];
}

// Each row holds the marked text, the sign and the query; a row without a sign expects no trigger
// at all.
it.each<[string, string?, string?]>([
  ["@|", "@", ""],
  ["Ask @ad|a now", "@", "ad"],
  ["Ask\n@ada|", "@", "ada"],
  ["ada@people|", undefined],
  ["(@ada|)", undefined],
  ["@ada |", undefined],
  [`@${"a".repeat(51)}|`, undefined],
  ["See #gar|den", "#", "gar"],
  ["(#good-first_issue|", "#", "good-first_issue"],
  ["#a.b|", undefined],
  ["gate#3|", undefined],
  ["# Gate|", undefined],
  ["`code #gar|`", undefined],
  ["```java\n@Over|\n```", undefined],
  ["```\nint main;\n\n#include|\n```", undefined],
  ["```\nint main;\n```\n\n#gar|\n\n`", "#", "gar"],
  ["- A list\n\n    goes on #gar|", "#", "gar"],
  ["See [the #gar|][1]\n\nAnd\n\n[1]: https://garden.example", undefined],
  ["[the #gar|](https://garden.example)", undefined],
  ["https://garden.example/ #gar|", "#", "gar"],
])("the caret in %o is behind %o", (marked, sign, query) => {
  const trigger = findMentionTrigger(...withCaret(marked));
  // Without a sign the expected value is undefined itself. The start is taken from the first place
  // of the sign, so in a row that expects a trigger no earlier "@" or "#" may stand in the text.
  expect(trigger).toEqual(sign && { sign, query, start: marked.indexOf(sign) });
});

it("what is chosen takes the place of the whole word", () => {
  const [text, caret] = withCaret("#gar|den-1, then");
  expect(text.slice(endOfWord(text, caret))).toBe(", then");
});

/**
 * The ids are padded with zeros to 64 digits. The second and third share "abcdef01" and differ
 * only in the tenth digit, so that shorthand is ambiguous; the fourth has another kind, 1617, and
 * its shorthand must stay as it is.
 */
const [first, second, twin, reply] = ["deadbeef1", "abcdef0123", "abcdef0124", "12345678"].map(
  (start, i) => ({
    ...sampleEvent({ kind: i === 3 ? 1617 : 1621, pubkey: "a".repeat(64) }),
    id: start.padEnd(64, "0"),
  }),
) as [ReturnType<typeof sampleEvent>, ...ReturnType<typeof sampleEvent>[]];
/**
 * The type promises only the first sample, so the filter is what narrows the others from possibly
 * undefined to events.
 */
const items = [first, second, twin, reply].filter((item) => item !== undefined);
const reference = `nostr:${neventEncode({ id: first.id, author: first.pubkey, kind: 1621 })}`;
const npub = npubEncode("b".repeat(64));

const shorthands = (text: string) => rewriteIssueShorthands(text, items);
/**
 * The whole text counts as new here, as after pasting, so each bare reference in it may be
 * prefixed.
 */
const pasted = (text: string) => prefixBareReferences(text, 0, text.length);
/**
 * Only the last character counts as new, as after a key press: in "npub1q npub1qq" the first
 * reference stays bare and the second gets its prefix.
 */
const typedAtEnd = (text: string) => prefixBareReferences(text, text.length - 1, text.length);
it.each<[string, string, (text: string) => Replacement[]]>([
  ["See #DEADbeef| first", `See ${reference}| first`, shorthands],
  ["See #dead|beef first", `See ${reference}| first`, shorthands],
  ["See #deadbeef, #deadbeef1 |now", `See ${reference}, ${reference} |now`, shorthands],
  ["|mail@garden.example #deadbeef", `|mail@garden.example ${reference}`, shorthands],
  ["#abcdef01| names two", "#abcdef01| names two", shorthands],
  ["#12345678| is a patch in the middle", "#12345678| is a patch in the middle", shorthands],
  ["/#deadbeef \\#deadbeef #deadbeefs|", "/#deadbeef \\#deadbeef #deadbeefs|", shorthands],
  [`#${first.id}0|`, `#${first.id}0|`, shorthands],
  ["`#deadbeef` [#deadbeef](https://a.example)|", "`#deadbeef` [#deadbeef](https://a.example)|", shorthands],
  ["Ask npub1q| first", "Ask nostr:npub1q| first", pasted],
  [`|Ask ${npub} nostr:${npub}`, `|Ask nostr:${npub} nostr:${npub}`, pasted],
  [`A log:\n${npub}|`, `A log:\n${npub}|`, pasted],
  ["npub1q npub1qq|", "npub1q nostr:npub1qq|", typedAtEnd],
  ["`x` npub1q|", "`x` nostr:npub1q|", typedAtEnd],
  ["|Run `ask npub1q now`", "|Run `ask npub1q now`", pasted],
  ["Then\n\n    ask npub1q|", "Then\n\n    ask npub1q|", typedAtEnd],
  ["Run `ask npub1q|", "Run `ask npub1q|", typedAtEnd],
  ["```\nask npub1q|", "```\nask npub1q|", typedAtEnd],
])("%o becomes %o", (marked, expected, find) => {
  const [text, caret] = withCaret(marked);
  // The caret has to move along with the replacements: one before a reference stays put, and one
  // inside "#dead|beef" ends up behind the whole reference.
  const { value, mapCursor } = replaceInText(text, find(text));
  expect(`${value.slice(0, mapCursor(caret))}|${value.slice(mapCursor(caret))}`).toBe(expected);
});

it("suggests labels by use, and items that are named, open and recently active first", () => {
  // Short ids are padded with zeros, so "1" shows up as "1000" in the expectations, which compare
  // the first four digits.
  const item = (id: string, currentSubject: string, more: Partial<ItemSummary> = {}) =>
    ({
      id: id.padEnd(64, "0"),
      currentSubject,
      status: "open",
      labels: [],
      lastActivityAt: 1,
      ...more,
    }) as const;
  // The deleted third issue matches "gate" and carries two labels, yet it must neither appear nor
  // add to the counts: "garden" and "gates" come to 2 each, not 3.
  const issues = [
    item("1", "Gate squeaks", { labels: ["garden", "good-first"], lastActivityAt: 5 }),
    item("2", "Gate is shut", { labels: ["gate"], status: "closed", lastActivityAt: 9 }),
    item("3", "Gate is gone", { labels: ["garden", "gates"], status: "deleted" }),
    item("9a7e", "Other", { labels: ["garden", "gates"] }),
  ] as unknown as ItemSummary[];
  const prs = [
    item("4", "Oil the gate", { labels: ["gates"], lastActivityAt: 7 }),
  ] as unknown as ItemSummary[];
  const suggest = (query: string) => {
    const { labels, items } = suggestItemReferences(query, issues, prs);
    return [labels, items.map(({ id, referenceType }) => `${referenceType} ${id.slice(0, 4)}`)];
  };
  // The exact label "gate" leads although "gates" is used more. Among the items, the open ones
  // come by activity, 7 before 5, and the closed one stays last in spite of its 9.
  expect(suggest("GATE")).toEqual([
    ["gate", "gates"],
    ["pr 4000", "issue 1000", "issue 2000"],
  ]);
  // Accents and case make no difference to what is found.
  expect(suggest("gäte")).toEqual(suggest("GATE"));
  // With nothing typed, "garden" and "gates" tie at 2 and go by name; "gate" and "good-first" tie
  // at 1, and the limit of three cuts off the latter.
  expect(suggest("")).toEqual([
    ["garden", "gates", "gate"],
    ["pr 4000", "issue 1000", "issue 9a7e", "issue 2000"],
  ]);
  expect(suggest("9a7e0000")).toEqual([[], ["issue 9a7e"]]);
});
