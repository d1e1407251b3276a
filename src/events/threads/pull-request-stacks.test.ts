/*
 * Checks how stacks of pull requests are worked out from commits: one stands on another when its
 * merge base equals a tip named for the other. Small builders make the events with one-character
 * commits, `stackOf` turns them into a map, and the tests read chains, positions and children from
 * that map. The later tests turn to merge bases, renamed titles and the query filter.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { describe, expect, it } from "vitest";
import { announcement, repositoryOf } from "@/events/authority/test-announcements";
import { judgeOf, judgeOfCode } from "@/events/authority/who-may-change-items";
import { sampleEvent } from "@/events/sample-event";
import { summarizePatchPrItems } from "./current-item-state";
import {
  applyStackSubjects,
  buildPrStackMap,
  findNamedTips,
  getAmbiguousStackChildren,
  getPrMergeBases,
  getStackChain,
  getStackChildren,
  getStackPosition,
  prUpdatesByMergeBaseFilter,
} from "./pull-request-stacks";

const [owner, author, moderator] = ["a".repeat(64), "b".repeat(64), "c".repeat(64)];
/**
 * The first characters differ because `ids` shows nothing else of an id. `map` returns a plain
 * array whose length the type doesn't tell, hence the cast.
 */
const [A, B, C, D] = ["a1", "b1", "c1", "d1"].map((id) => id.padEnd(64, "0")) as [
  string,
  string,
  string,
  string,
];
const repository = `30617:${owner}:docs` as const;
const judge = judgeOfCode(
  repositoryOf(owner, announcement(owner, "M A | o C"), announcement(moderator, "o C | M A")),
);
/**
 * An empty merge base leaves its tag out, so such a pull request stands on no other.
 */
const pr = (id: string, tip: string, mergeBase = "", coordinate: string = repository): NostrEvent =>
  sampleEvent({
    kind: 1618,
    id,
    pubkey: author,
    tags: [
      ["a", coordinate],
      ["subject", `About ${id[0]}`],
      ["c", tip],
      ...(mergeBase ? [["merge-base", mergeBase]] : []),
    ],
  });
const update = (of: string, created_at: number, pubkey: string, ...tags: string[][]) =>
  sampleEvent({ kind: 1619, created_at, pubkey, tags: [["a", repository], ["E", of], ...tags] });
const stackOf = (prs: NostrEvent[], updates: NostrEvent[] = []) =>
  buildPrStackMap([...prs, ...updates], [repository], judge);
const ids = (items: { rootId: string }[]) => items.map((item) => item.rootId[0]).join("");

// In the chain B was branched off at commit 1, the tip of A, and C at commit 2, the tip of B.
describe("stacks", () => {
  const chain = [pr(A, "1"), pr(B, "2", "1"), pr(C, "3", "2")];

  it("orders pull requests that stand on one another", () => {
    const stack = stackOf(chain);
    expect(ids(getStackChain(stack, A))).toBe("abc");
    expect(getStackPosition(stack, B)).toEqual({ position: 2, size: 3 });
    // No pull request has this id, so there is no chain to find a place in.
    expect(getStackPosition(stack, owner)).toBeUndefined();
  });

  it("ends where the stack branches", () => {
    const stack = stackOf([...chain, pr(D, "4", "2")]);
    // C and D both have merge base 2, so the way up from A stops at B. The way down from D has one
    // parent at each step and reaches A.
    expect(ids(getStackChain(stack, A))).toBe("ab");
    expect(ids(getStackChain(stack, D))).toBe("abd");
    expect(ids(getStackChildren(stack, B))).toBe("cd");
  });

  it("doesn't choose between two with the same tip", () => {
    // The update gives D the tip 1, which A has too, so merge base 1 of B fits both.
    const stack = stackOf([...chain, pr(D, "4")], [update(D, 1, author, ["c", "1"])]);
    expect(stack.get(B)).toMatchObject({
      status: "ambiguous",
      parents: [{ rootId: A }, { rootId: D }],
    });
    expect(ids(getAmbiguousStackChildren(stack, D))).toBe("b");
    // An ambiguous link isn't followed down, so the chain starts at B itself. C still has one
    // clear parent.
    expect(ids(getStackChain(stack, B))).toBe("bc");
  });

  it("has no order for links in a circle, and none to itself", () => {
    // From A the way down leads to B and back to A, which was already seen, and the whole chain is
    // given up.
    expect(getStackChain(stackOf([pr(A, "1", "2"), pr(B, "2", "1")]), A)).toEqual([]);
    expect(stackOf([pr(A, "1", "1")]).size).toBe(0);
  });

  it("leaves other repositories out", () => {
    // A is dropped for its coordinate, which leaves no known tip 1 for B to stand on.
    expect(stackOf([pr(A, "1", "", `30617:${owner}:other`), pr(B, "2", "1")]).size).toBe(0);
  });
});

it("believes the newest update of somebody entitled to it", () => {
  const prs = [pr(A, "1", "old")];
  const bases = (...updates: NostrEvent[]) =>
    getPrMergeBases([...prs, ...updates], [repository], judge).get(A);
  const byAuthor = update(A, 10, author, ["merge-base", "new"]);
  // The moderator's update is newer, but the judge doesn't accept it for this pull request.
  expect(bases(byAuthor, update(A, 20, moderator, ["merge-base", "bad"]))).toBe("new");
  // A time far in the future must not let one update win over all later ones.
  expect(bases(byAuthor, update(A, 4_000_000_000, author, ["merge-base", "for good"]))).toBe("new");
  // An update that names only a tip leaves the merge base told before it in force.
  expect(bases(byAuthor, update(A, 20, owner, ["c", "2"]))).toBe("new");
  expect(
    findNamedTips([update(A, 1, moderator, ["c", "9"])], new Map(prs.map((pr) => [pr.id, pr])), judge),
  ).toEqual([]);
});

it("calls pull requests by their titles of today", () => {
  const prs = [pr(A, "1"), pr(B, "2", "1")];
  const stack = stackOf(prs);
  const rename = sampleEvent({
    kind: 1985,
    pubkey: author,
    tags: [
      ["e", A, "", "root"],
      ["l", "New", "#subject"],
    ],
  });
  const summaries = (...essentials: NostrEvent[]) =>
    summarizePatchPrItems(prs, essentials, [], [], judgeOf());
  // The entry of B holds its own copy of the title of A, so a rename has to reach parents as well
  // as children.
  expect(applyStackSubjects(stack, summaries(rename)).get(B)?.parents[0]?.subject).toBe("New");
  // `toBe` compares identity: an equal copy would fail here.
  expect(applyStackSubjects(stack, summaries())).toBe(stack);
});

it("asks for each commit once, and for nothing without one", () => {
  expect(prUpdatesByMergeBaseFilter([repository, repository], ["2", "", "1", "2"])).toEqual({
    kinds: [1618, 1619],
    "#a": [repository],
    "#c": ["1", "2"],
  });
  // The empty string is dropped, and with no commit left there is no filter at all.
  expect(prUpdatesByMergeBaseFilter([repository], [""])).toBeUndefined();
});
