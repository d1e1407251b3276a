/*
 * Runs `findMergeBase` on a small sample history with open, merged and fast-forwarded pull
 * requests, and on one that can't be read.
 */
import { expect, it } from "vitest";
import { sampleId, samplePool } from "@/git/pool/sample-pool";
import { findMergeBase } from "./find-merge-base";

/**
 * Parents follow the colon, the first one first. "e" merges "q" once more after "m" did, so the
 * search from "e" must get back to "c", the first parent of "m", to find "b".
 */
const HISTORY = ["a", "b: a", "p: b", "q: p", "c: b", "m: c q", "d: m", "e: d q"];

it.each([
  ["an open pull request", "c", "q", "b"],
  ["one that was merged, whoever merged it again later", "e", "q", "b"],
  ["one that was fast-forwarded", "q", "p", undefined],
])("finds where %s was branched off", async (_, target, tip, expected) => {
  const found = findMergeBase(
    samplePool(...HISTORY),
    sampleId(target),
    sampleId(tip),
    [],
    new AbortController().signal,
  );
  expect(await found).toBe(expected && sampleId(expected));
});

it("fails rather than guess when commits can't be read", async () => {
  const pool = samplePool("c: lost", "q: lost");
  const found = findMergeBase(pool, sampleId("c"), sampleId("q"), [], new AbortController().signal);
  await expect(found).rejects.toThrow();
});
