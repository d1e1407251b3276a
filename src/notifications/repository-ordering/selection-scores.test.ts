/*
 * Checks the arithmetic of selection scores, the merging of documents, the order of the list and
 * what the parser refuses. Every time is derived from one fixed moment and passed in, so no clock
 * is faked and the expected numbers are exact. Documents hold hundredths of a score and seconds,
 * while the functions take milliseconds.
 */
import { expect, it } from "vitest";
import {
  EMPTY_SELECTIONS,
  parseRepoSelectionDocument,
  type RepoSelectionDocument,
} from "@/events/app-data/repository-ordering-event";
import {
  mergeRepoSelections,
  recordRepoSelection,
  repoSelectionComparator,
  summedSelectionScores,
  withoutDecayed,
} from "./selection-scores";

/**
 * Device ids have 24 characters, the length that the store makes from 12 random bytes.
 */
const [phone, desk] = ["a".repeat(24), "b".repeat(24)];
const repository = (name: string) => `30617:${"1".repeat(64)}:${name}` as const;
const garden = repository("garden");
const now = 1_700_000_000_000;
const week = 7 * 24 * 3600 * 1000;

it("counts an opening less the sooner it follows the last, and forgets it after 44 weeks", () => {
  const open = (document: RepoSelectionDocument, at: number) =>
    recordRepoSelection(document, phone, garden, at);
  // The first opening gives 100. The second, 500 ms later, gains round(10 + 90 × 500 / 300000) =
  // 10, which makes 110.
  const once = open(EMPTY_SELECTIONS, now);
  const twice = open(once, now + 500);
  expect([once, twice].map(({ r }) => r[garden]?.[phone]?.[0])).toEqual([100, 110]);
  // The last opening was stored in whole seconds, as now / 1000, so 300500 ms have passed here.
  // That is beyond the ramp: the full 100 is added to 110.
  expect(open(twice, now + 300_500).r[garden]?.[phone]?.[0]).toBe(210);
  // One opening is worth 0.9^43 ≈ 0.0108 after 43 weeks and 0.9^44 ≈ 0.0097 after 44, on either
  // side of the 0.01 limit.
  expect(withoutDecayed(once, now + 43 * week)).toEqual(once);
  expect(withoutDecayed(once, now + 44 * week)).toEqual(EMPTY_SELECTIONS);
});

it("joins what devices know, whichever is asked first", () => {
  const at = now / 1000;
  // For the phone the times are equal, so the higher score wins. For the desk the later entry wins
  // although 200 is less than 300.
  const a: RepoSelectionDocument = { v: 3, r: { [garden]: { [phone]: [100, at], [desk]: [300, at - 9] } } };
  const b: RepoSelectionDocument = { v: 3, r: { [garden]: { [phone]: [110, at], [desk]: [200, at] } } };
  const joined = { v: 3, r: { [garden]: { [phone]: [110, at], [desk]: [200, at] } } };
  expect([mergeRepoSelections(a, b, now), mergeRepoSelections(b, a, now)]).toEqual([joined, joined]);
  expect(summedSelectionScores(b, now).get(garden)?.score).toBeCloseTo(3.1);
});

it("lists what is opened most, then what is pinned, then what changed last", () => {
  const scores = summedSelectionScores(
    recordRepoSelection(EMPTY_SELECTIONS, phone, repository("opened"), now),
    now,
  );
  // "pinned" gets the time 0, the same as "older", so only its pin can lift it above "newer".
  const listed = ["older", "newer", "pinned", "opened"].map((name, updatedAt) => ({
    selectedCoordinate: repository(name),
    updatedAt: name === "pinned" ? 0 : updatedAt,
  }));
  const order = listed.sort(repoSelectionComparator(scores, now, [repository("pinned")]));
  expect(order.map(({ selectedCoordinate }) => selectedCoordinate.split(":")[2])).toEqual([
    "opened",
    "pinned",
    "newer",
    "older",
  ]);
});

it.each([
  ["an unknown field", { v: 3, r: {}, more: 1 }],
  ["a short device id", { v: 3, r: { [garden]: { abc: [1, 1] } } }],
  ["a negative score", { v: 3, r: { [garden]: { [phone]: [-1, 1] } } }],
  ["a list", []],
])("refuses a document with %s", (_, document) => {
  expect(() => parseRepoSelectionDocument(document)).toThrow();
});

it("begins anew after the second version", () => {
  expect(parseRepoSelectionDocument({ v: 2, r: 1, more: 2 })).toEqual(EMPTY_SELECTIONS);
});
