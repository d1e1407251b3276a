/*
 * Checks how a text from an address or a comparison is resolved to a ref or commit, and how refs
 * are listed with names that resolve back to them. One table of refs serves all the tests. Its
 * names clash on purpose: a branch and a tag are both "release", a branch is named like a commit
 * id, and unsigned branches overlap with signed refs. Changing an entry can therefore shift the
 * expected results of several tests.
 */
import { describe, expect, test } from "vitest";
import type { AuthoritativeRef } from "@/git/pool/pool-state";
import type { RefName } from "@/lib/ref-name";
import { findRefItem, listRefs, refsAt } from "./ref-list";
import { resolveCompareRef, resolveRefAndPath } from "./ref-resolution";

const id = (letter: string) => letter.repeat(40);
/**
 * For an annotated tag, commitId is the commit it leads to and tagId the tag object, as with v1
 * below: d and e.
 */
const signed = (commitId: string, tagId?: string): AuthoritativeRef => ({
  commitId,
  tagId,
  signed: { commitId, tagId },
  source: "state",
});
const unsigned = (commitId: string): AuthoritativeRef => ({ commitId, source: "git" });
const effectiveRefs = new Map<RefName, AuthoritativeRef>([
  ["HEAD", unsigned(id("a"))],
  ["refs/heads/feature", signed(id("b"))],
  ["refs/heads/feature/x", signed(id("c"))],
  ["refs/heads/main", signed(id("a"))],
  [`refs/heads/${id("f")}`, signed(id("b"))],
  ["refs/heads/release", signed(id("a"))],
  ["refs/pull/1/head", unsigned(id("b"))],
  ["refs/tags/release", signed(id("d"))],
  ["refs/tags/v1", signed(id("d"), id("e"))],
  // Any server may add these.
  ["refs/heads/main/docs", unsigned(id("9"))],
  ["refs/heads/v1", unsigned(id("9"))],
  ["refs/heads/new", unsigned(id("b"))],
  ["refs/heads/HEAD", unsigned(id("9"))],
]);
const table = { effectiveRefs, defaultBranch: "main" };

// A longer signed name wins, so "feature/x/src/main.c" goes to feature/x and not to feature.
// Signed refs come before unsigned ones: "main/docs" is the path docs on main, and "v1" is the
// tag. An unsigned branch such as new is still found when no signed ref fits. A full commit id is
// taken as a commit in either case of letters, even though a branch has that name.
test.each([
  ["feature/x/src/main.c", "refs/heads/feature/x", id("c"), "src/main.c"],
  ["feature/src", "refs/heads/feature", id("b"), "src"],
  ["release/README", "refs/heads/release", id("a"), "README"],
  ["v1", "refs/tags/v1", id("d"), ""],
  ["refs/tags/v1/a", "refs/tags/v1", id("d"), "a"],
  [`${id("F")}/src`, undefined, id("f"), "src"],
  ["new/src", "refs/heads/new", id("b"), "src"],
  ["main/docs", "refs/heads/main", id("a"), "docs"],
])("the address part %s names a ref and a path", (text, fullName, commitId, path) => {
  expect(resolveRefAndPath(text, effectiveRefs)).toEqual({ fullName, commitId, path, isPending: false });
});

describe("other texts that name refs", () => {
  // "HEAD" gives commit a from the HEAD entry, not 9 from the branch of that name. The pull ref is
  // in the table but can't be compared.
  test.each([
    ["main", id("a"), "branch"],
    ["release", id("a"), "branch"],
    ["refs/tags/release", id("d"), "tag"],
    ["v1", id("d"), "tag"],
    ["HEAD", id("a"), "head"],
    [id("F"), id("f"), "commit"],
    ["refs/pull/1/head", undefined, undefined],
    ["nowhere", undefined, undefined],
  ])("%s compares as %s", (text, commitId, kind) => {
    const found = resolveCompareRef(text, table);
    expect([found?.commitId, found?.kind]).toEqual([commitId, kind]);
  });
});

test("lists the default branch, then branches, then tags, each under a name that leads to it", () => {
  const items = listRefs(table);
  // The full name appears where the short one would lead elsewhere: "v1" goes to the tag, so the
  // branch is listed as refs/heads/v1, and "release" goes to the branch, so the tag needs its full
  // name.
  expect(items.map(({ linkName }) => linkName)).toEqual([
    "main",
    "feature",
    "feature/x",
    `refs/heads/${id("f")}`,
    "refs/heads/HEAD",
    "refs/heads/main/docs",
    "new",
    "release",
    "refs/heads/v1",
    "refs/tags/release",
    "v1",
  ]);
  expect(items.at(-1)).toMatchObject({ name: "v1", isTag: true, hash: id("d"), rawTagOid: id("e") });
  expect(listRefs({ effectiveRefs, defaultBranch: "release" })[0]).toMatchObject({ name: "release" });
  // Both tags point at commit d, and they are the last two items. A commit without refs gives
  // undefined, not an empty list.
  expect(refsAt(table, id("d"))).toEqual(items.slice(-2));
  expect(refsAt(table, id("0"))).toBeUndefined();
  expect(findRefItem(table, "refs/pull/1/head")).toBeUndefined();
});
