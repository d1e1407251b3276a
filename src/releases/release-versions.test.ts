/*
 * Covers how versions are normalised, how a release is matched to a Git tag, and which refs count
 * as release tags.
 */
import { expect, it } from "vitest";
import type { AuthoritativeRef } from "@/git/pool/pool-state";
import { type RefName, tagRef } from "@/lib/ref-name";
import { matchReleaseGitTag, normaliseVersion, releaseGitTags } from "./release-versions";

it.each([
  [" V1.2.0 ", "1.2.0"],
  ["version-2", "version-2"],
  ["v", "v"],
])("%j is version %j", (text, version) => {
  expect(normaliseVersion(text)).toBe(version);
});

/**
 * Two different ids of 40 hex digits: the commit the release names, and another one.
 */
const [built, other] = ["ab".repeat(20), "cd".repeat(20)];

// The second case shows that the exact name wins: "V1.4.0" is on the right commit and comes first,
// yet "1.4.0" is chosen and gives a mismatch.
it.each([
  ["one tag, written otherwise", [["V1.4.0", built.toUpperCase()]], "match", "V1.4.0"],
  [
    "the exact name before the first",
    [
      ["V1.4.0", built],
      ["1.4.0", other],
    ],
    "mismatch",
    "1.4.0",
  ],
  [
    "else the first",
    [
      ["v1.4.0", built],
      ["V1.4.0", other],
    ],
    "match",
    "v1.4.0",
  ],
  ["none", [["1.4", built]], "missing-tag", undefined],
])("a release is checked against its tag: %s", (_, tags, status, name) => {
  const gitTags = tags.map(([tagName = "", commitId = ""]) => ({ name: tagName, commitId }));
  const found = matchReleaseGitTag("1.4.0", built, gitTags);
  expect([found.status, "tag" in found ? found.tag.name : undefined]).toEqual([status, name]);
});

it("takes the commits of signed tags, never the tags themselves", () => {
  const [commitId, tagId] = ["a".repeat(40), "b".repeat(40)];
  const read = { commitId, tagId, source: "state" } as const;
  // Here commitId merely repeats the tag's own id, so isUnread has to exclude it.
  const unreadable = { commitId: tagId, tagId, isUnread: true, source: "state" } as const;
  const ofFile = { commitId: tagId, targetType: "blob", source: "git" } as const;
  const refs = new Map<RefName, AuthoritativeRef>([
    ["refs/heads/v3", read],
    ["refs/tags/v1", read],
    ["refs/tags/v2", unreadable],
    ["refs/tags/f", ofFile],
  ]);
  expect(releaseGitTags(refs)).toEqual([{ name: "v1", commitId }]);
  // One pending tag makes the whole result undefined, not just shorter.
  const beingRead = new Map([[tagRef("v2"), { ...unreadable, isPending: true }]]);
  expect(releaseGitTags(beingRead)).toBeUndefined();
});
