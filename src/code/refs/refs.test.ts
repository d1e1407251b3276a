import { describe, expect, test } from "vitest";
import type { InfoRefs } from "@/git/wire/ref-advertisement";
import { mergeStateRefsIntoInfoRefs, refsFromInfoRefs } from "./ref-list";
import { resolveCompareRef, resolveHistoryRef, resolveRefAndPath } from "./ref-resolution";

const id = (letter: string) => letter.repeat(40);
const infoRefs: InfoRefs = {
  refs: new Map([
    ["HEAD", id("a")],
    ["refs/heads/feature", id("b")],
    ["refs/heads/feature/x", id("c")],
    ["refs/heads/main", id("a")],
    [`refs/heads/${id("f")}`, id("b")],
    ["refs/heads/release", id("a")],
    ["refs/pull/1/head", id("b")],
    ["refs/tags/release", id("d")],
    ["refs/tags/v1", id("e")],
    ["refs/tags/v1^{}", id("d")],
  ]),
  capabilities: [],
  symrefs: new Map([["HEAD", "refs/heads/main"]]),
};

test.each([
  ["feature/x/src/main.c", "refs/heads/feature/x", id("c"), "src/main.c"],
  ["feature/src", "refs/heads/feature", id("b"), "src"],
  ["release/README", "refs/heads/release", id("a"), "README"],
  ["v1", "refs/tags/v1", id("d"), ""],
  ["refs/tags/v1/a", "refs/tags/v1", id("d"), "a"], // the commit, not the tag object
  [`${id("F")}/src`, id("F"), id("f"), "src"],
])("the address part %s names a ref and a path", (text, refPath, hash, path) => {
  expect(resolveRefAndPath(text, infoRefs)).toEqual({ refPath, hash, path });
});

describe("other texts that name refs", () => {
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
    const found = resolveCompareRef(text, infoRefs);
    expect([found?.commitId, found?.kind]).toEqual([commitId, kind]);
  });

  test("a history starts at a ref, or at what is taken for a commit id", () => {
    const starts = ["v1", "refs/tags/v1", "abc123", "refs/heads/nowhere"].map((ref) =>
      resolveHistoryRef(ref, infoRefs),
    );
    expect(starts).toEqual([id("d"), id("d"), "abc123", undefined]);
  });
});

test("lists the default branch, then branches, then tags, with those that only the state knows", () => {
  const merged = mergeStateRefsIntoInfoRefs(infoRefs, [
    { name: "refs/heads/main", commitId: id("b") },
    { name: "refs/tags/v2", commitId: id("b") },
    { name: "refs/notes/x", commitId: id("b") },
  ]);
  const names = refsFromInfoRefs(merged).map(({ name, isTag }) => (isTag ? `#${name}` : name));
  expect(names).toEqual(["main", "feature", "feature/x", id("f"), "release", "#release", "#v1", "#v2"]);
  expect(refsFromInfoRefs(merged, "release")[0]).toMatchObject({ name: "release", isDefault: true });
  expect(refsFromInfoRefs(merged).find(({ name }) => name === "v1")).toMatchObject({
    hash: id("d"),
    rawTagOid: id("e"),
  });
  expect(mergeStateRefsIntoInfoRefs(infoRefs, [])).toBe(infoRefs);
});
