/*
 * Runs the landing check over a small made-up history, one case per way that a merge base can or
 * can't be found, and then checks which refs were asked for.
 */
import { expect, it } from "vitest";
import { sampleId, samplePool } from "@/git/pool/sample-pool";
import { findLandedChildren } from "./stack-landing";

it("tells which pull requests no longer stand on others", async () => {
  // A line of 250 commits, l0 to l249, each on the one before. Reading 200 back from l249 includes
  // l100 but not l1.
  const long = Array.from({ length: 250 }, (_, i) => `l${i}${i > 0 ? `: l${i - 1}` : ""}`);
  const asked: string[] = [];
  const pool = {
    ...samplePool("a", "b: a", "parent: a", "cut: lost", ...long),
    resolveRef: async (ref: string) => {
      asked.push(ref);
      const commitId = { "refs/heads/long": sampleId("l249"), "refs/heads/shallow": sampleId("cut") }[ref];
      return commitId === undefined ? undefined : { commitId, source: "git" as const };
    },
  };
  const cases: [mergeBase: string, branch: string | undefined, hasLanded: boolean][] = [
    [sampleId("parent"), undefined, false],
    [sampleId("parent"), "main", false],
    [sampleId("b"), undefined, true], // the tip itself
    [sampleId("a").toUpperCase(), undefined, true],
    [sampleId("a").slice(0, 8), undefined, false],
    [sampleId("l100"), "long", true],
    [sampleId("l1"), "long", false], // farther back than is read
    [sampleId("parent"), "shallow", false],
    [sampleId("parent"), "gone", false],
    [sampleId("parent"), "no..branch", false],
  ];
  // The index serves as child id, so the results can be compared with the cases in order.
  const checks = cases.map(([mergeBase, targetBranch], i) => ({ childId: `${i}`, mergeBase, targetBranch }));
  const defaultBranch = { defaultBranchName: "main", defaultBranchHead: sampleId("b") };
  const landed = await findLandedChildren(pool, checks, defaultBranch, new AbortController().signal);
  expect(checks.map(({ childId }) => landed.has(childId))).toEqual(cases.map(([, , hasLanded]) => hasLanded));
  // "main" is answered by the known default head, "long" is asked for once despite its two cases,
  // and "no..branch" is no valid ref name, so it never reaches the pool.
  expect(asked).toEqual(["refs/heads/long", "refs/heads/shallow", "refs/heads/gone"]);
});
