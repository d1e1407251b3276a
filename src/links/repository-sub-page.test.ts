/*
 * Checks how the part of a path after the repository is read as a page, and that links to code,
 * comparisons and commits lead back to what they were made from. The round trips pass through
 * `URL` where a browser's own rewriting of an address could change the result.
 */
import { neventEncode, noteEncode } from "nostr-tools/nip19";
import { expect, it } from "vitest";
import { commitUrl, comparePath, treeUrl } from "./code-path";
import { parseRepoSubPage } from "./repository-sub-page";

const ID = "e".repeat(64);
const OTHER = "f".repeat(64);
const NEVENT = neventEncode({ id: ID });

it.each([
  ["", { subPage: "code" }],
  ["/nonsense", { subPage: "code" }],
  ["/tree", { subPage: "code" }],
  ["/tree/main/src/a%20b.ts", { subPage: "code", treeRefAndPath: "main/src/a b.ts" }],
  ["/commits/feature/x", { subPage: "commits", commitsRef: "feature/x" }],
  ["/commit/abc", { subPage: "commit", commitId: "abc" }],
  [
    "/compare/main...feature%2Fx",
    { subPage: "compare", compareBaseRef: "main", compareHeadRef: "feature/x" },
  ],
  ["/compare/main", { subPage: "compare", compareBaseRef: "main" }],
  ["/compare/...dev", { subPage: "compare", compareHeadRef: "dev" }],
  ["/issues", { subPage: "issues" }],
  [`/issues/${NEVENT}`, { subPage: "issue", issueId: ID }],
  ["/issues/nevent1broken", { subPage: "issue" }],
  ["/prs/", { subPage: "prs" }],
  [`/prs/${NEVENT}/files`, { subPage: "pr", prId: ID }],
  [`/prs/${NEVENT}/commit/${noteEncode(OTHER)}`, { subPage: "pr-commit", prId: ID, prCommitId: OTHER }],
  ["/actions", { subPage: "actions" }],
  ["/actions/coordinators/npub1x", { subPage: "action-coordinators", coordinatorIdentifier: "npub1x" }],
  ["/releases", { subPage: "releases", releaseView: "releases" }],
  ["/releases/note1broken", { subPage: "releases", releaseView: "releases", releaseId: "note1broken" }],
  [`/releases/apps/${NEVENT}`, { subPage: "releases", releaseView: "applications", releaseId: ID }],
  ["/settings", { subPage: "settings", isAdvancedRepair: false }],
  ["/settings/advanced", { subPage: "settings", isAdvancedRepair: true }],
])("%s", (suffix, route) => {
  // `toEqual` treats an undefined field as missing, so "/tree" matches without a ref and a broken
  // nevent without an issue id. Releases differ: an id that can't be read is kept as text.
  expect(parseRepoSubPage(suffix)).toEqual(route);
});

it.each([
  ["main", "docs/C#/intro.md", "/base/tree/main/docs/C%23/intro.md"],
  ["fix-#12", "", "/base/tree/fix-%2312"],
  ["main", "a%41b#c.txt", "/base/tree/main/a%252541b%23c.txt"],
  ["feature/x", "what? 100%\\n", "/base/tree/feature/x/what%3F 100%25%5Cn"],
  ["main", "caf\udce9\udca0/caf\u00e9\ttab ", "/base/tree/main/caf%E9%A0/caf\u00e9%09tab%20"],
])("%s of file %s: links to code lead back to it", (ref, path, url) => {
  expect(treeUrl("/base", ref, path)).toBe(url);
  // As browsers write it in their address bar
  const { pathname } = new URL(url, "https://app.example");
  // Ref and file path come back as one text, since a ref may itself contain slashes and the path
  // alone doesn't show where it ends.
  expect(parseRepoSubPage(pathname.slice("/base".length))).toEqual({
    subPage: "code",
    treeRefAndPath: path ? `${ref}/${path}` : ref,
  });
});

it("keeps both refs of a comparison apart", () => {
  // With an empty base the result is already the page suffix, so it can be parsed directly.
  const url = comparePath("", "release/1%20", "fix-#12");
  expect(parseRepoSubPage(url)).toMatchObject({ compareBaseRef: "release/1%20", compareHeadRef: "fix-#12" });
});

it("stays in the repository whatever somebody calls a commit", () => {
  // With its slashes left unescaped, `URL` would resolve the dots and give "/npub1y/npub1x/copy",
  // outside the repository.
  const commitId = "1f0c2ab/../../../npub1x/copy?tab=#files";
  const { pathname } = new URL(commitUrl("/npub1y/garden", commitId), "https://brambleport.example");
  const suffix = pathname.replace("/npub1y/garden", "");
  expect(parseRepoSubPage(suffix)).toEqual({ subPage: "commit", commitId });
});
