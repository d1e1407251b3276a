/*
 * Checks which push of a pull request counts as the last one, and which commits are named as
 * missing from it, when dates and commit history disagree. Each case dates a few pushes over one
 * small commit graph, passes them through findPushesInDoubt and hands any doubt to findPushOrder.
 * Times are small numbers, to be compared with those of the commits.
 */
import { expect, test } from "vitest";
import { PR_UPDATE_KIND } from "@/events/event-kinds";
import { sampleEvent } from "@/events/sample-event";
import { sampleId, samplePool } from "@/git/pool/sample-pool";
import { findPushesInDoubt, findPushOrder } from "./push-order";

const [author, maintainer] = ["a".repeat(64), "b".repeat(64)];
const DAY = 86_400;

// Each commit is made a second after the one before.
const pool = samplePool(
  ...["start", "first: start", "mended: first", "next: mended", "other: first"],
  ...["main: start", "updated: first main", "more: updated"],
);

const push = (pubkey: string, tip: string, created_at: number) =>
  sampleEvent({ kind: PR_UPDATE_KIND, pubkey, created_at, tags: [["c", sampleId(tip)]] });

// In the first row next was pushed at 1 but stands on mended, a commit dated later than that, so
// the clock behind the push at 4 is ahead. Pushed at 3, next has no such proof and counts as taken
// out. In the last row the gap of more than a day leaves no doubt to settle.
test.each([
  ["what stands on a commit of a fast clock is the last one", "next", 1, "mended", 4, "next is last"],
  ["what a maintainer took out stays out, and is named", "next", 3, "mended", 4, "lacks next"],
  ["what went another way is named", "other", 4, "mended", 5, "lacks other"],
  ["what can't be read is named", "lost", 4, "mended", 5, "lacks something"],
  ["what is contained isn't", "first", 1, "mended", 4, "whole"],
  ["what was replaced days later isn't", "other", 4, "mended", 5 + DAY, "whole"],
])("%s", async (_, authorsTip, authorsTime, tip, time, expected) => {
  const [first, second] = [push(author, authorsTip, authorsTime), push(maintainer, tip, time)];
  const doubt = findPushesInDoubt([first, second]);
  const order = doubt && (await findPushOrder(pool, doubt, [], new AbortController().signal));
  // Commits are undefined when a history can't be read, as for the tip lost, which isn't in the
  // pool.
  const lacks = order?.leftOut.map(({ commits }) => commits?.map(({ message }) => message) ?? "something");
  const last = order?.lastId === first.id ? `${authorsTip} is last` : undefined;
  expect(last ?? (lacks?.length ? `lacks ${lacks}` : "whole")).toBe(expected);
});

// Against mended, updated adds itself and main. The branch has main already, and a merge alone
// isn't worth naming, so nothing is left; more brings a commit of its own, and then the merge is
// listed with it.
test.each([
  ["an updated version isn't missed for what the branch has", "updated", []],
  ["but is for its own commits", "more", ["more", "updated"]],
])("%s", async (_, tip, expected) => {
  const doubt = findPushesInDoubt([push(maintainer, tip, 8), push(author, "mended", 9)]);
  const { signal } = new AbortController();
  const order = doubt && (await findPushOrder(pool, doubt, [], signal, sampleId("main")));
  const lacks = order?.leftOut.flatMap(({ commits = [] }) => commits.map(({ message }) => message));
  expect(lacks).toEqual(expected);
});

// Since next proves the clock of mended ahead, mended is set back from 9 to 0, before 1 and 2.
// Pushes holding commits dated after themselves keep their dates, even when the same person owns
// the fast clock.
test.each([
  ["the same person", author, maintainer],
  ["a third one", "c".repeat(64), maintainer],
  ["another device of the owner of the fast clock", author, author],
])("so is what %s pushed since, though it went another way", async (_, next, ahead) => {
  const pushes = [push(author, "next", 1), push(next, "other", 2), push(ahead, "mended", 9)];
  const doubt = findPushesInDoubt(pushes);
  const order = doubt && (await findPushOrder(pool, doubt, [], new AbortController().signal));
  expect(order?.lastId).toBe(pushes[1]?.id);
});

// A person often rewrites their own commits, so other is named only when pushed at 1, before its
// commit was dated, and not at 4.
test.each([
  ["what stands on the other device's commit is the last one", "next", 1, "next is last"],
  ["so is what stands on one that seems to be of the same second", "next", 5, "next is last"],
  ["what rewrites a commit of a clock that is ahead may be", "other", 1, "lacks other"],
  ["what was replaced a moment later isn't", "other", 4, "as dated"],
])("of one person's pushes from two devices, %s", async (_, tip, time, expected) => {
  const pushes = [push(author, "first", 4), push(author, "mended", 5), push(author, tip, time)];
  const doubt = findPushesInDoubt(pushes);
  const order = doubt && (await findPushOrder(pool, doubt, [], new AbortController().signal));
  const lacks = order?.leftOut.map(({ commits }) => `lacks ${commits?.map(({ message }) => message)}`);
  const last = order?.lastId === pushes[2]?.id ? `${tip} is last` : "as dated";
  expect(lacks?.join() || last).toBe(expected);
});

// Both of the maintainer's pushes are set back by 9, mended to 0 and other to -4. Next contains
// mended but not other, which may have come from a correct clock.
test("what a second device of the owner of a fast clock may have pushed last is named", async () => {
  const pushes = [push(author, "next", 1), push(maintainer, "other", 5), push(maintainer, "mended", 9)];
  const doubt = findPushesInDoubt(pushes);
  const order = doubt && (await findPushOrder(pool, doubt, [], new AbortController().signal));
  expect(order?.lastId).toBe(pushes[0]?.id);
  expect(order?.leftOut.map(({ commits }) => commits?.map(({ message }) => message))).toEqual([["other"]]);
});
