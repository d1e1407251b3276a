/*
 * Checks both directions of pull request addresses: which tab a path opens, and which path a later
 * patch of a series leads to. The second is tested by parsing the built path again, so the
 * expectations hold plain event ids and not their encoded form.
 */
import { expect, test } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { eventIdFromNoteOrNevent } from "@/links/event-reference";
import { parseRepoSubPage } from "@/links/repository-sub-page";
import { laterPatchPath, prTabFromPath } from "./pr-location";

// A trailing slash changes nothing, and in the last path "files" is the name of the repository, so
// it must not be taken for the tab.
test.each([
  ["/npub1x/garden/prs/abc", "conversation"],
  ["/npub1x/garden/prs/abc/files", "files"],
  ["/npub1x/garden/prs/abc/commits/", "commits"],
  ["/npub1x/garden/prs/abc/commit/def", "commits"],
  ["/npub1x/files/prs/abc", "conversation"],
])("%s is the tab %s", (path, tab) => {
  expect(prTabFromPath(path)).toBe(tab);
});

/**
 * Repeated to 64 digits, these have the form of event ids; "0003" below is too short for one and
 * has to be ignored.
 */
const [ROOT, BEFORE, ISSUE] = ["1", "2", "3"].map((digit) => digit.repeat(64)) as [string, string, string];

test.each([
  [
    "names the series by its mark",
    [
      ["e", BEFORE, "", "reply"],
      ["e", ROOT, "", "root"],
    ],
    ROOT,
  ],
  ["names only its predecessor", [["e", BEFORE]], BEFORE],
  ["names no event, but something else", [["e", "0003"]], undefined],
  [
    "mentions an issue first",
    [
      ["e", ISSUE, "", "mention"],
      ["e", ROOT, "", "reply"],
    ],
    ROOT,
  ],
  [
    "begins a new version",
    [
      ["t", "root"],
      ["t", "root-revision"],
      ["e", ROOT],
    ],
    ROOT,
  ],
  [
    "begins a series, in answer to an issue",
    [
      ["t", "root"],
      ["e", ISSUE],
    ],
    undefined,
  ],
  ["stands alone", [], undefined],
])("leads from a patch that %s to its series", (_, tags, series) => {
  const patch = sampleEvent({ kind: 1617, tags });
  const path = laterPatchPath(patch, { basePath: "/x/garden", commit: undefined, relayHints: [] });
  const route = path === undefined ? undefined : parseRepoSubPage(path.replace("/x/garden", ""));
  // With no series there is no path, and both sides are undefined. Otherwise the patch's own id
  // stands as the commit, since none was passed in.
  expect(route).toEqual(series && { subPage: "pr-commit", prId: series, prCommitId: patch.id });
});

test("keeps the commit on the way from patch to patch", () => {
  const patch = sampleEvent({ kind: 1617, tags: [["e", ROOT]] });
  const path = laterPatchPath(patch, { basePath: "/x/garden", commit: BEFORE, relayHints: [] });
  expect(path?.endsWith(`/commit/${BEFORE}`)).toBe(true);
  // Split at the slashes, the path begins with an empty part, then x, garden and prs, so the
  // series is at index 4.
  expect(eventIdFromNoteOrNevent(path?.split("/")[4] ?? "")).toBe(ROOT);
});
