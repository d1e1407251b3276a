/*
 * Pins down, kind by kind, which ids in an event's tags count as its items and in what order. Each
 * row becomes a sample event that goes through itemsOf.
 */
import { expect, test } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { itemsOf } from "./item-events";

/**
 * Full 64-digit ids, because other text in an "e" tag is ignored: "issue 12" is passed over and A
 * becomes the root.
 */
const [A, B, C] = ["a", "b", "c"].map((digit) => digit.repeat(64)) as [string, string, string];

// Order is part of the answer. In the note's row A is tagged last but marked "root", so it leads,
// B follows as the reply, and C drops out as a mention. A status with the same marks would stop at
// A, since its kind counts the root alone.
test.each<[what: string, kind: number, tags: string[][], items: string[]]>([
  [
    "a comment on an answer",
    1111,
    [
      ["e", B],
      ["E", A],
      ["E", C],
    ],
    [A],
  ],
  [
    "a comment on a web page",
    1111,
    [
      ["I", "https://a.example"],
      ["e", B],
    ],
    [],
  ],
  [
    "a status with marks",
    1632,
    [
      ["e", B, "", "reply"],
      ["e", A, "", "root", "author"],
    ],
    [A],
  ],
  [
    "a status without marks",
    1632,
    [
      ["e", "issue 12"],
      ["e", A, "", "author"],
      ["e", B],
    ],
    [A],
  ],
  [
    "a label of two items",
    1985,
    [
      ["e", A],
      ["e", B],
      ["L", "#t"],
    ],
    [A, B],
  ],
  [
    "a note in a thread",
    1,
    [
      ["e", B, "", "reply"],
      ["e", C, "", "mention"],
      ["e", A, "", "root"],
    ],
    [A, B],
  ],
  [
    "a reaction to a comment",
    7,
    [
      ["e", A],
      ["e", B],
    ],
    [B],
  ],
  [
    "a later patch",
    1617,
    [
      ["e", A, "", "root"],
      ["e", B, "", "reply"],
    ],
    [A, B],
  ],
  [
    "a new version of a patch",
    1617,
    [
      ["t", "root"],
      ["t", "root-revision"],
      ["e", A],
    ],
    [A],
  ],
  [
    "a patch that refers to an issue",
    1617,
    [
      ["t", "root"],
      ["e", A],
    ],
    [],
  ],
  ["a pull request that refers to a patch", 1618, [["e", A]], []],
  ["something unknown", 4321, [["e", A]], [A]],
])("%s is about its items", (_, kind, tags, items) => {
  expect(itemsOf(sampleEvent({ kind, tags }))).toEqual(items);
});
