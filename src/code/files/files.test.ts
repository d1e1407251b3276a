/*
 * Tests the logic behind the file browser without drawing any component: breadcrumb layout, path
 * search, the choice of a readme, the limit on listing nested trees, and the notices on signed
 * state. Most cases are rows of a table, each with the input that matters and the expected answer.
 * For the notices, a row holds just its differences from one shared input.
 */
import { describe, expect, test } from "vitest";
import type { GitTree } from "@/git/objects/tree-objects";
import type { AuthoritativeRef } from "@/git/pool/pool-state";
import { layoutBreadcrumbs, measureTextWidth } from "./breadcrumb-layout";
import { chooseReadme } from "./choose-readme";
import { searchFiles, splitAtMatches } from "./search-files";
import { chooseStateNotice } from "./state-notice";
import { type FileEntry, flattenTreeListing } from "./tree-listing";

/**
 * The name is what follows the last slash. Without a slash lastIndexOf gives -1, so the slice
 * starts at 0 and "main.c" stays whole.
 */
const file = (path: string): FileEntry => ({
  name: path.slice(path.lastIndexOf("/") + 1),
  path,
  type: "file",
  hash: "",
});

describe("breadcrumbs", () => {
  // Ten pixels a letter, and 22 for the separator: "repo" needs 62, "…" 50.
  const measure = (text: string) => text.length * 10;
  // After the title, the columns are path, width, expanded, the number of folders shown and
  // whether the path is cut. Folders are taken from the front and the first that doesn't fit ends
  // the row: "looooong" also keeps out the short "b" behind it. That is why a single count can
  // describe the result.
  test.each([
    ["before the width is known", "aa/bb/c.ts", 0, false, 0, false],
    ["with room for all", "aa/bb/c.ts", 300, false, 2, false],
    ["with room for the first folder only", "aa/bb/c.ts", 220, false, 1, true],
    ["when a short folder would fit after a long one", "looooong/b/c.ts", 240, false, 0, true],
    ["when expanded, though too long", "aa/bb/c.ts", 220, true, 2, false],
    ["when not even both ends fit", "a-long-name.ts", 180, false, 0, true],
    ["at the root", "", 70, false, 0, false],
  ])("%s", (_, path, width, expanded, shownFolders, truncated) => {
    // The filter matters for the root: splitting "" gives one empty segment, which would count as
    // a nameless file.
    const segments = path.split("/").filter(Boolean);
    const layout = layoutBreadcrumbs("repo", segments, { width, expanded, measure });
    expect(layout).toEqual({ shownFolders, truncated });
  });

  test("without a canvas, every character counts the same", () => {
    // Three characters at 7.5 each.
    expect(measureTextWidth("abc", "14px sans-serif")).toBe(22.5);
  });
});

describe("go to file", () => {
  test("finds parts of paths in any case, counts all and gives the first hundred", () => {
    // More entries than a search gives back, so that the total and the number of results differ.
    const entries = Array.from({ length: 250 }, (_, i) => file(`src/My Files/${i}.ts`));
    const lowerCasePaths = entries.map(({ path }) => path.toLowerCase());
    // Both arrays run in parallel: the same index has to mean the same file.
    const search = (query: string) => searchFiles({ entries, lowerCasePaths, isCut: false }, query);
    expect(search("my f")).toMatchObject({ total: 250, results: { length: 100, 0: { name: "0.ts" } } });
    // This is the last of the 250 entries, so it is found only if the search goes on past the
    // first hundred.
    expect(search(" files/249").results.map(({ name }) => name)).toEqual(["249.ts"]);
    expect(search("  ").total).toBe(0);
  });

  test("marks every place that matches, whatever characters it holds", () => {
    // Plain and matching pieces take turns, starting with a plain one. A match at the very start
    // therefore needs the empty piece before it, and the finder can mark every odd index. The plus
    // signs would have a meaning of their own in an unescaped regular expression.
    expect(splitAtMatches("C++/c++.h", "c++")).toEqual(["", "C++", "/", "c++", ".h"]);
    expect(splitAtMatches("src", "")).toEqual(["src"]);
  });
});

test.each([
  ["a banner is no README", ["readme-banner.png", "README.md", "readme.txt"], "README.md"],
  ["translations come second", ["README_zh.md", "README-fr.md", "Readme.md"], "Readme.md"],
  ["a translation is better than nothing", ["README_zh.md", "main.c"], "README_zh.md"],
])("%s, though it comes first", (_, names, chosen) => {
  // Put in front of every case: a folder must not be chosen, even when its name fits exactly.
  const folder = { type: "directory", name: "readme", path: "readme" } as const;
  expect(chooseReadme([folder, ...names.map(file)])?.name).toBe(chosen);
});

test("trees that all name the next one ten times are listed up to a point", () => {
  // Each level names the same object ten times, so nine levels take only 90 directory entries in
  // memory. Walked in full they would give 10 + 100 + … + 1,000,000,000 = 1,111,111,110 paths, so
  // the listing has to stop by itself.
  let tree: GitTree = { directories: [], files: [] };
  for (let level = 0; level < 9; level++) {
    const content = tree;
    const directories = Array.from({ length: 10 }, (_, i) => ({
      name: `${i}`,
      hash: "",
      mode: "40000",
      content,
    }));
    tree = { directories, files: [] };
  }
  const steps = flattenTreeListing(tree);
  let step = steps.next();
  // The listing is the generator's return value, which a for...of loop would throw away. Hence the
  // steps by hand, with the yielded values passed over.
  while (!step.done) step = steps.next();
  expect(step.value).toMatchObject({ entries: { length: 500_000 }, isCut: true });
});

describe("notices on signed state", () => {
  const main = "refs/heads/main";
  const server = "https://git.example/r.git";
  // In the cases below, a is the signed commit and b the newer one on the server.
  const [a, b] = ["a".repeat(40), "b".repeat(40)];
  const agreed: AuthoritativeRef = { commitId: a, signed: { commitId: a }, source: "state" };
  const ahead: AuthoritativeRef = { commitId: b, signed: { commitId: a }, source: "git", sourceUrl: server };
  const lost: AuthoritativeRef = { ...agreed, isLost: true };
  // The starting point: main is shown at b, while the state signs a. The commit is 100,000 seconds
  // younger than the state, a little over a day.
  const input = {
    head: ahead,
    headTime: 1_700_100_000,
    pulling: false,
    currentRef: main,
    state: { refs: [{ name: main }], createdAt: 1_700_000_000 },
    signedCommit: "a".repeat(40),
    isAhead: true,
    displayedCommit: "b".repeat(40),
    displayedTime: 1_700_100_000,
    effectiveSource: server,
  };

  // The second column is spread over the shared input, and an explicit undefined replaces a value
  // too: { state: undefined } really takes the state away. An undefined title means that no notice
  // is shown.
  test.each([
    ["a server is ahead", {}, "git.example has commits not yet announced on Nostr"],
    [
      "it is ahead on another branch than the default one",
      { head: agreed },
      "git.example has commits not yet announced on Nostr",
    ],
    ["refs are being read", { pulling: true }, undefined],
    ["there is no signed state", { state: undefined }, undefined],
    ["the ref is not signed", { currentRef: "refs/heads/new" }, "This ref isn't tracked on Nostr"],
    ["another branch is ahead", { isAhead: false }, undefined],
    [
      "a commit is shown",
      { currentRef: undefined, signedCommit: undefined, isAhead: false, effectiveSource: "nostr" },
      "git.example has commits not yet announced on Nostr",
    ],
    [
      "no server has the signed commit",
      { head: lost, isAhead: false, displayedCommit: undefined },
      "Nostr-announced commit not found on git server",
    ],
    [
      "another commit stands in its place",
      { head: lost, isAhead: false },
      "Nostr-announced commit not found on git server",
    ],
    ["another ref is shown", { head: lost, isAhead: false, signedCommit: "b".repeat(40) }, undefined],
    [
      "another branch than the default one is lost",
      { head: agreed, isAhead: false, isSubstitute: true },
      "Nostr-announced commit not found on git server",
    ],
    ["all agree", { head: agreed, isAhead: false }, undefined],
  ])("when %s", (_, change, title) => {
    expect(chooseStateNotice({ ...input, ...change })?.title).toBe(title);
  });

  test("doesn't say that a branch isn't signed when a tag of that name is shown", () => {
    // The tag shares its short name with the signed branch, so only the full ref in the text can
    // tell them apart.
    const notice = chooseStateNotice({ ...input, currentRef: "refs/tags/main" });
    expect(notice?.text).toContain("does not include refs/tags/main.");
  });

  test("names both commits, and shows none that it doesn't show", () => {
    // Without a ref, the commit on display is not the tip of a branch, so the text must speak of
    // the latest commit instead of saying that it is shown. Both ids are cut to eight characters.
    const text = (currentRef?: string) =>
      chooseStateNotice({ ...input, currentRef, isAhead: currentRef !== undefined })?.text;
    expect(text(main)).toMatch(/^Showing .* commit bbbbbbbb \(.* Nostr-announced commit aaaaaaaa \(/);
    expect(text()).toMatch(/^Its latest commit bbbbbbbb \(.* Nostr-announced commit aaaaaaaa \(/);
  });
});
