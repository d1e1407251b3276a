/*
 * Checks the order in which `candidateHeads` lists branches, and which of them `findMergeSources`
 * names for each merge.
 */
import { expect, it } from "vitest";
import { sampleId, samplePool } from "@/git/pool/sample-pool";
import { branchRef } from "@/lib/ref-name";
import { candidateHeads, findMergeSources } from "./merge-source-branches";

it("names the branches that merges came from, asking the likeliest heads first", async () => {
  // The branch took in "one" and "two", which main has too, and "three" from a branch that moved on since.
  const main = ["one: a", "two: a", "main: one two"];
  const pool = samplePool(
    "a",
    ...main,
    "b: a",
    "m: b one",
    "n: m two",
    "three: a",
    "o: n three",
    "four: three",
  );
  // The target branch ranks first, then "main", then the others by name. "two" is the tip of
  // "zebra", and exact tips are tried before any history, so "n" goes to "zebra" although "main"
  // has that commit too. "one" and "three" are no tips and are found only in the histories of
  // "main" and "other".
  const branches = { other: "four", main: "main", zebra: "two", "release/1": "a" };
  const refs = new Map(
    Object.entries(branches).map(([name, tip]) => [
      branchRef(name),
      { commitId: sampleId(tip), source: "git" as const },
    ]),
  );
  const heads = candidateHeads(refs, "release/1");
  expect(heads.map(({ name }) => name)).toEqual(["release/1", "main", "other", "zebra"]);

  const commits = (await pool.getCommitHistory(sampleId("o"), 100)) ?? [];
  const sources = await findMergeSources(pool, commits, heads, new AbortController().signal);
  expect(Object.fromEntries(sources)).toEqual({
    [sampleId("m")]: "main",
    [sampleId("n")]: "zebra",
    [sampleId("o")]: "other",
  });
});
