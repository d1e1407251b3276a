/*
 * Checks how the patches of a thread are split into versions and put in order, by comparing short
 * strings: "1 2b (3)" is a chain of 1 and 2b with 3 left out. Patches get short names that serve
 * as event id, title and commit, so that a result can be read back as names. They go through the
 * real parser and judge, while a lookup over the given array stands in for a store. One table
 * covers answers, marks, numbers and senders, another covers commits, and two small tests cover
 * equal dates and cover letters.
 */
import { expect, test } from "vitest";
import { announcement, repositoryOf } from "@/events/authority/test-announcements";
import { type Judge, judgeOfCode } from "@/events/authority/who-may-change-items";
import { PATCH_KIND } from "@/events/event-kinds";
import { sampleEvent } from "@/events/sample-event";
import { itemsOf } from "./item-events";
import { type PatchEvent, patchEvent } from "./patch-event";
import { buildPatchRevisions } from "./patch-revisions";

/**
 * Keys have 64 hex digits, as Nostr public keys do. This one is the sender wherever a patch names
 * no other.
 */
const author = "a".repeat(64);
const maintainer = "b".repeat(64);
/**
 * Neither the sender of the first patch nor known to the judge. Such patches are followed to reach
 * what others answered to them, but get no place in a chain.
 */
const stranger = "c".repeat(64);

/** Ids read as the names that the patches have here. */
const idOf = (name: string) => Buffer.from(name).toString("hex").padEnd(64, "0");
/**
 * Undoes idOf: "2b" became "3262" and 60 zeros, which decode to the name and 30 NUL characters,
 * cut off here. A name can therefore have 32 bytes at most.
 */
const nameOf = ({ id }: PatchEvent) => Buffer.from(id, "hex").toString().replace(/\0+$/, "");

interface Fields {
  by?: string;
  /**
   * In seconds. Patches that share a value show what decides where dates don't.
   */
  at?: number;
  /**
   * Value of one more "t" tag: "root-revision" begins a new version, "root" a series of its own.
   */
  mark?: string;
  /**
   * Goes into the brackets of the subject as it is, so "v2 2/3" gives a version too, and "0/2"
   * makes a cover letter.
   */
  number?: string;
  /** The patch whose commit it was made on. */
  on?: string;
  /**
   * Names the thread beside the answered event. patchesOfThread needs it where the answer goes to
   * something that isn't among the patches, such as a deleted patch or a comment.
   */
  thread?: string;
  /**
   * Adds the header line of a diff and no changed lines, which is enough to tell two patches of
   * one title apart.
   */
  file?: string;
  /**
   * Replaces the body "As in 2b". That one keeps the letter which the title drops, so a patch sent
   * again has the same title but other words.
   */
  text?: string;
}

/** A patch that replies to another, by default a second later. Sent again, it has a letter after its name. */
function patch(name: string, replyTo?: string, fields: Fields = {}) {
  const tags = replyTo ? [["e", idOf(replyTo), "", "reply"]] : [["t", "root"]];
  if (fields.mark) tags.push(["t", fields.mark]);
  if (fields.thread) tags.push(["e", idOf(fields.thread), "", "root"]);
  // The name is the commit too, so "on" with "1" puts a patch on the one called 1. Both tags go
  // together because findPrevious looks at commits only where a patch has both, and else goes by
  // numbers.
  if (fields.on) tags.push(["commit", name], ["parent-commit", fields.on]);
  return patchEvent(
    sampleEvent({
      kind: PATCH_KIND,
      id: idOf(name),
      pubkey: fields.by ?? author,
      tags,
      content: `Subject: [PATCH${fields.number ? ` ${fields.number}` : ""}] Plant ${name.replace(/(?<=\d)[b-d]$/, "")}\n\n${fields.text ?? `As in ${name}`}\n${fields.file ? `diff --git a/${fields.file} b/${fields.file}\n` : ""}`,
      ...(fields.at !== undefined && { created_at: fields.at }),
    }),
  );
}

/**
 * Built from the maintainer's own announcement. The author needs no mention here, as
 * patchesOfThread admits whoever sent the first patch.
 */
const ofMaintainer = judgeOfCode(repositoryOf(maintainer, announcement(maintainer, "M B")));

function seriesOf(patches: ReturnType<typeof patch>[], { judge = ofMaintainer }: { judge?: Judge } = {}) {
  // Found by name and not by position, because the cases are also run in reverse.
  const root = patches.find((patch) => nameOf(patch) === "1");
  const naming = (id: string) => patches.filter(({ event }) => itemsOf(event).includes(id));
  const revisions = root && buildPatchRevisions(root, naming, judge);
  // Gives one string for a version, oldest version first. The chain keeps its order, which is
  // under test; those left out are sorted, since their order in the map is no promise. Only the
  // newest version can have names in brackets.
  return revisions?.map(({ chain, leftOut }) =>
    [...chain.map(nameOf), ...leftOut.map((patch) => `(${nameOf(patch)})`).sort()].join(" "),
  );
}

// A late cover letter is dropped once its patches are there: "0/2" needs two titles, and "late"
// lists Plant 1 and Plant 2, the second found only because line breaks are collapsed. "early"
// lists Plant 2 and Plant 3, of which one came, so it stays in brackets.
test("a series is what its author and the maintainers sent", () => {
  // Without numbers or commits, the answers alone give the order. When 2b comes, it displaces 2
  // and 3 from places 1 and 2: 2 counts as replaced, having the same title, while 3 is left out
  // until it is sent again.
  const own = [patch("1"), patch("2", "1"), patch("3", "2")];
  // A marked patch tells the series anew from place 0, so whatever was left out counts as replaced
  // and the new version has no brackets.
  const revision = { mark: "root-revision" };
  // The options are optional in seriesOf, but an element follows them here, so a row has to give
  // at least an empty object.
  const cases: [name: string, ...Parameters<typeof seriesOf>, expected: string[]][] = [
    ["a series", own, {}, ["1 2 3"]],
    ["a patch sent again", [...own, patch("2b", "1"), patch("3b", "2b")], {}, ["1 2b 3b"]],
    ["a patch sent again without those after it", [...own, patch("2b", "1")], {}, ["1 2b (3)"]],
    [
      "the same, with numbers that tell where the others belong",
      [
        patch("1", undefined, { number: "1/3" }),
        patch("2", "1", { number: "2/3" }),
        patch("3", "2", { number: "3/3" }),
        patch("2b", "1", { number: "2/3" }),
      ],
      {},
      ["1 2b 3"],
    ],
    [
      "a patch sent again in answer to its older form",
      [
        patch("1", undefined, { number: "1/3" }),
        patch("2", "1", { number: "2/3", on: "1" }),
        patch("3", "2", { number: "3/3", on: "2" }),
        patch("2b", "2", { number: "2/3", on: "1" }),
      ],
      {},
      ["1 2b 3"],
    ],
    [
      "two patches of one title that stand on each other",
      [patch("1"), patch("2", "1", { on: "1" }), patch("2b", "2", { on: "2" })],
      {},
      ["1 2 2b"],
    ],
    ["a patch whose predecessor was deleted", [patch("1"), patch("3", "2", { thread: "1" })], {}, ["1 (3)"]],
    [
      "a maintainer's patch between two others",
      [...own, patch("m", "2", { by: maintainer })],
      {},
      ["1 2 m (3)"],
    ],
    [
      "patches without numbers that all answer the first",
      [patch("1"), patch("2", "1"), patch("3", "1")],
      {},
      ["1 3 (2)"],
    ],
    [
      "the same, with commits that tell their order",
      [
        patch("1"),
        patch("3", "1", { on: "2", at: 5 }),
        patch("4", "1", { on: "3", at: 5 }),
        patch("2", "1", { on: "1", at: 5 }),
      ],
      {},
      ["1 2 3 4"],
    ],
    ["patches by a clock that is ahead", [...own.slice(0, 2), patch("3", "2", { at: 4e9 })], {}, ["1 2 (3)"]],
    ["a new version", [...own, patch("r1", "1", revision), patch("r2", "r1")], {}, ["1 2 3", "r1 r2"]],
    [
      "a third version, in answer to the second",
      [...own, patch("r1", "1", revision), patch("r2", "r1"), patch("s1", "r2", revision)],
      {},
      ["1 2 3", "r1 r2", "s1"],
    ],
    [
      "a patch of another series that refers to this one",
      [...own, patch("x", "3", { mark: "root" })],
      {},
      ["1 2 3"],
    ],
    [
      "what its author sent in answer to a stranger's patch",
      [...own, patch("x", "3", { by: stranger }), patch("4", "x")],
      {},
      ["1 2 3 4"],
    ],
    [
      "what a maintainer sent to another thread, in answer to a stranger who wrote to both",
      [
        ...own,
        patch("x", "3", { by: stranger, thread: "other" }),
        patch("m", "x", { by: maintainer, thread: "other" }),
      ],
      {},
      ["1 2 3"],
    ],
    ["a stranger's newer patch", [...own, patch("x", "2", { by: stranger })], {}, ["1 2 3"]],
    ["a stranger's version", [...own, patch("x", "1", { by: stranger, ...revision })], {}, ["1 2 3"]],
    [
      "a maintainer's version",
      [...own, patch("m", "1", { by: maintainer, ...revision })],
      {},
      ["1 2 3", "m"],
    ],
    [
      "maintainers not known yet",
      [...own, patch("m", "1", { by: maintainer, ...revision })],
      { judge: judgeOfCode() },
      ["1 2 3"],
    ],
    [
      "patches that follow each other in a circle",
      [patch("1", "3"), patch("2", "1"), patch("3", "2")],
      {},
      ["1 2 3"],
    ],
    [
      "one more mailing, of which a patch has the same title for another file",
      [
        patch("1", undefined, { number: "1/1", file: "oak" }),
        patch("1b", "1", { number: "1/2", file: "elm" }),
        patch("2", "1b", { number: "2/2" }),
      ],
      {},
      ["1 1b 2"],
    ],
    [
      "a second version of a patch alone, under another title",
      [patch("1"), patch("2", "1", { number: "v2" })],
      {},
      ["1", "2"],
    ],
    [
      "one more mailing in answer to a comment, numbered as the first one",
      [
        patch("1", undefined, { number: "1/2" }),
        patch("2", "1", { number: "2/2" }),
        patch("3", "comment", { number: "1/2", thread: "1" }),
        patch("4", "3", { number: "2/2" }),
      ],
      {},
      ["1 2 3 4"],
    ],
    [
      "a cover letter that comes last, and one whose patches are still to come",
      [
        patch("1", undefined, { number: "1/2" }),
        patch("2", "1", { number: "2/2" }),
        patch("late", "1", { number: "0/2", text: "Elif (2):\n  Plant 1\n  Plant\n    2" }),
        patch("early", "1", { number: "0/2", text: "Elif (2):\n  Plant 2\n  Plant 3" }),
      ],
      {},
      ["1 2 (early)"],
    ],
    [
      "patches that all answer the cover letter, one of them sent again",
      [
        patch("1", undefined, { number: "0/3" }),
        patch("a", "1", { number: "1/3", at: 3 }),
        patch("b", "1", { number: "2/3", at: 1 }),
        patch("b2", "1", { number: "2/3", at: 5 }),
        patch("c", "1", { number: "3/3", at: 4 }),
      ],
      {},
      ["1 a b2 c"],
    ],
  ];
  for (const [name, patches, authority, expected] of cases) {
    // Soft, so that one failing row doesn't hide the others.
    expect.soft(seriesOf(patches, authority), name).toEqual(expected);
    // Ids and dates were fixed when the patches were made, so only the order of arrival differs.
    // toReversed copies, which leaves the row as it was.
    expect
      .soft(seriesOf(patches.toReversed(), authority), `${name}, arriving the other way round`)
      .toEqual(expected);
  }
});

test("commits tell what a series is, whatever its patches answer and how they are numbered", () => {
  // No patch has the commit "main", so this one begins a series instead of standing on another
  // patch.
  const first = patch("1", undefined, { on: "main", number: "1/3" });
  const two = [first, patch("2", "1", { on: "1", number: "2/3" })];
  // Patch 3 answers 1 but was made on 2, so the commit has to win over the answer. Rows can share
  // these patches, as buildPatchRevisions keeps its state in maps of its own.
  const own = [...two, patch("3", "1", { on: "2", number: "3/3" })];
  // Where 1b alone is sent again on main, it takes place 0 and begins a version. The older one
  // still reads "1 2 3", while 2 and 3 are left out of the new one: "1b (2) (3)".
  const cases: [name: string, patches: PatchEvent[], expected: string[]][] = [
    [
      "more commits, numbered anew, in answer to the first",
      [...own, patch("4", "1", { on: "3", number: "1/2" }), patch("5", "4", { on: "4", number: "2/2" })],
      ["1 2 3 4 5"],
    ],
    [
      "one more after a second version, in answer to the first",
      [...own, patch("1b", "1", { on: "main", mark: "root-revision" }), patch("4", "1", { on: "1b" })],
      ["1 2 3", "1b 4"],
    ],
    [
      "a second version that doesn't say so, without a patch and in another order",
      [
        ...own,
        patch("3b", "1", { on: "main", number: "1/2" }),
        patch("1b", "1", { on: "3b", number: "2/2" }),
      ],
      ["1 2 3", "3b 1b"],
    ],
    [
      "the same, of which the last patch never came",
      [...own, patch("3b", "1", { on: "main", number: "1/2" })],
      ["1 2 3", "3b (2)"],
    ],
    [
      "one more fix that was made beside the first, and then another form of the first",
      [
        patch("1", undefined, { on: "main", file: "oak" }),
        patch("2", "1", { on: "main", file: "elm" }),
        patch("1b", "1", { on: "main", file: "oak", number: "v2" }),
      ],
      ["1", "2", "1b (2)"],
    ],
    [
      "a second version that changes the same file under another title",
      [patch("1", undefined, { on: "main", file: "oak" }), patch("2", "1", { on: "main", file: "oak" })],
      ["1", "2"],
    ],
    ["a patch mended alone", [...own, patch("1b", "1", { on: "main" })], ["1 2 3", "1b (2) (3)"]],
    ["the same, as one of the others", [...own, patch("2b", "2", { on: "1", number: "v2 2/3" })], ["1 2b 3"]],
    [
      "more commits, sent by one person while another replaced what they stand on",
      [...own, patch("2b", "2", { on: "1", by: maintainer, number: "1/1" }), patch("4", "3", { on: "3" })],
      ["1 2b (4)"],
    ],
    [
      "a patch that stands on one that never came",
      [...two, patch("4", "2", { on: "3", number: "4/4" })],
      ["1 2 (4)"],
    ],
  ];
  for (const [name, patches, expected] of cases) expect.soft(seriesOf(patches), name).toEqual(expected);
});

test("two patches of one second stand in the same order, whichever arrived first", () => {
  // Both answer 1 at second 5 without numbers or commits, so neither date nor answer ranks them.
  const patches = [patch("1"), patch("3", "1", { at: 5 }), patch("2", "1", { at: 5 })];
  // Compares two runs and names no winner: a sort that kept ties as they arrived would fail here.
  expect(seriesOf(patches)).toEqual(seriesOf(patches.toReversed()));
});

test("what changes files is no cover letter, whatever it calls itself", () => {
  const letter = { kind: PATCH_KIND, tags: [["t", "cover-letter"]] };
  // The second changes only a file's mode and has no changed lines, yet it must count as a patch:
  // a cover letter gets no place among the patches that apply.
  const contents = ["What this is about", "diff --git a/x b/x\nold mode 100644\nnew mode 100755"];
  const letters = contents.map((content) => patchEvent(sampleEvent({ ...letter, content })));
  expect(letters.map(({ isCoverLetter }) => isCoverLetter)).toEqual([true, false]);
});
