/*
 * Checks the commit graph on small histories written as text and on one large generated one.
 * `history` turns the text into commits and `drawn` turns the rows back into text, so that a whole
 * graph can be compared at a glance. The generated history is tested by a rule instead: what
 * leaves one row must arrive in the next.
 */
import { expect, test } from "vitest";
import type { GitCommit } from "@/git/objects/commit-objects";
import { findMergedInGroups, type GraphRow, layoutCommitGraph } from "./commit-graph-layout";

/** "merge:main,side" is a commit and its parents. The list is newest first. */
function history(text: string): GitCommit[] {
  // An empty text still splits into one empty string; the filter makes it a list without commits.
  const specs = text.split(" ").filter(Boolean);
  return specs.map((spec, index) => {
    const [hash = "", parents = ""] = spec.split(":");
    // Times fall by one from left to right, so commits that could stand in either order keep that
    // of the text.
    const person = { name: "Ada", email: "", timestamp: 1000 - index, timezone: "+0000" };
    return {
      hash,
      tree: "",
      parents: parents.split(",").filter(Boolean),
      author: person,
      committer: person,
      message: hash,
    };
  });
}

/** A row as text: the commit, its lane, and each line with its colour. */
function drawn({ commit, lane, edges }: GraphRow): string {
  // "out01c1" is a line from the dot on lane 0 to lane 1 in colour 1.
  return [
    `${commit.hash}@${lane}`,
    ...edges.map(({ kind, from, to, color }) => `${kind}${from}${to}c${color}`),
  ].join(" ");
}

// In the third case, `top` leaves lane 0 waiting for `side`, so `m` opens lane 1. Its first parent
// `base` goes on there as "out11c1", while `side` is already awaited and is joined as "out10c0",
// in the colour of lane 0.
test.each([
  [
    "a straight line goes on below the list",
    "c:b b:a a:older",
    {},
    ["c@0 out00c0", "b@0 in00c0 out00c0", "a@0 in00c0 stub00c0"],
  ],
  [
    "two tips meet in their parent",
    "x:base y:base base:",
    {},
    ["x@0 out00c0", "y@1 pass00c0 out11c1", "base@0 in00c0 in10c1"],
  ],
  [
    "a merge joins the lane that already waits for its parent",
    "top:side m:base,side side:base base:",
    {},
    [
      "top@0 out00c0",
      "m@1 pass00c0 out11c1 out10c0",
      "side@0 in00c0 pass11c1 out00c0",
      "base@0 in00c0 in10c1",
    ],
  ],
  [
    "an octopus opens a lane for each arm",
    "m:a,b,c a: b: c:",
    {},
    ["m@0 out00c0 out01c1 out02c2", "a@0 in00c0 pass11c1 pass22c2", "b@1 in11c1 pass22c2", "c@2 in22c2"],
  ],
  ["parents outside the list make one stub", "m:x,y next:", {}, ["m@0 stub00c0", "next@0"]],
  [
    "a part of a history goes on at both ends",
    "b:a a:",
    { continuesAbove: true, continuesBelow: true },
    ["b@0 stub-in00c0 out00c0", "a@0 in00c0 stub00c0"],
  ],
  ["no commits, no graph", "", {}, []],
])("%s", (_, text, options, rows) => {
  expect(layoutCommitGraph(history(text), options).rows.map(drawn)).toEqual(rows);
});

test("every line goes on where it left the row above, however wild the history", () => {
  // A fixed sequence, so that a failure can be seen again.
  let seed = 7;
  const random = (below: number) => {
    // The product stays below 2^53, so it is exact, and the seed never becomes 0.
    seed = (seed * 48271) % 2147483647;
    return seed % below;
  };
  // Up to three different parents, each 1 to 25 places further down, so there are no cycles. Near
  // the end some fall outside the list and become stubs.
  const specs = Array.from({ length: 400 }, (_, index) => {
    const parents = new Set(Array.from({ length: random(4) }, () => index + 1 + random(25)));
    return `${index}:${[...parents].join(",")}`;
  });
  const commits = history(specs.join(" "));
  // The first 50 commits come twice, yet each may get only one row.
  const { rows, laneCount } = layoutCommitGraph([...commits, ...commits.slice(0, 50)]);
  expect(rows).toHaveLength(400);
  expect(laneCount).toBeGreaterThan(10);

  const listed = new Set<string>();
  let leaving: string[] = [];
  for (const { commit, edges } of rows) {
    for (const parent of commit.parents) expect(listed).not.toContain(parent);
    listed.add(commit.hash);
    const arriving = edges.filter(({ kind }) => kind === "in" || kind === "pass");
    // Arriving lines are compared with their repetitions, so two on one lane would fail. Leaving
    // ones are made unique first, because a merge may join a lane that also passes through its
    // row.
    expect(arriving.map(({ from, color }) => `${from}c${color}`).sort()).toEqual(leaving);
    const onwards = edges.filter(({ kind }) => kind === "out" || kind === "pass");
    leaving = [...new Set(onwards.map(({ to, color }) => `${to}c${color}`))].sort();
  }
  expect(leaving).toEqual([]);
});

// In the first case `s2` is reachable from both merges, but `m2` is nearer the head and takes it,
// which leaves `m1` without a group. In the last, `gap` isn't listed, so `behind` has no child and
// counts as a second head.
test.each([
  ["commits go to the merge nearest the head", "m2:m1,s3 s3:s2 m1:a,s2 s2:a a:", "m2 m1 a", { m2: "s3 s2" }],
  ["each merge has its own", "m2:m1,t t:a m1:a,s s:a a:", "m2 m1 a", { m2: "t", m1: "s" }],
  ["a straight line holds nothing merged in", "b:a a:", undefined, {}],
  ["two heads are no single branch", "m:a,s x:a s:a a:", undefined, {}],
  ["a commit behind a gap leaves the list as it is", "m:a,s s:gap behind: a:", undefined, {}],
])("%s", (_, text, spine, groups) => {
  const found = findMergedInGroups(history(text));
  expect(found?.spine.map(({ hash }) => hash).join(" ")).toBe(spine);
  const hashes = [...(found?.groups ?? [])].map(([merge, commits]) => [
    merge,
    commits.map(({ hash }) => hash).join(" "),
  ]);
  expect(Object.fromEntries(hashes)).toEqual(groups);
});
