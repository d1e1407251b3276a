/*
 * Pins down the anchors that links use for lines of files and diffs. Fixed strings hold the
 * written form still, since a change there would break links already in use. Round trips over
 * awkward paths then tie writers to readers, and the last case gives the readers hashes written by
 * hand.
 */
import { describe, expect, it } from "vitest";
import {
  anchorNamesPath,
  codeLineAnchorId,
  codeLineRangeHash,
  diffFileAnchorId,
  diffFileAnchorIds,
  diffLineAnchorId,
  diffLineRangeHash,
  parseCodeLineAnchor,
  parseDiffLineAnchor,
} from "./line-anchors";

// These forms stand in links that people have already shared.
it("writes anchors in their lasting form", () => {
  expect(codeLineRangeHash("src/main.rs", 12, 12)).toBe("#code-src_main_rs_L12");
  expect(codeLineRangeHash("src/main.rs", 12, 20)).toBe("#code-src_main_rs_L12-L20");
  expect(codeLineAnchorId("src/ü.md", 1)).toBe("code-src___md_L1");
  // Each UTF-16 unit is replaced by itself, so the emoji gives two underscores; with those for the
  // slash and the dot, four stand in a row.
  expect(diffFileAnchorId("a b/🙂.txt")).toBe("diff-a_b____txt");
  expect(diffLineRangeHash(diffFileAnchorId("src/main.rs"), 3, 7, "del")).toBe("#diff-src_main_rs_DL3-DL7");
});

// Paths that look like line marks themselves: in `code-docs_a_L5_L7` only the final `_L7` may
// count as the line. The empty path must still give an anchor that can be read.
describe.each(["src/main.rs", "docs/a_L5", "x_L1-L2", "C#/ä.txt", ""])("anchors of %j", (path) => {
  it.each([
    [7, 7],
    [3, 12],
  ])("read back as lines %i to %i", (first, last) => {
    const code = parseCodeLineAnchor(codeLineRangeHash(path, first, last));
    expect(code).toMatchObject({
      startLine: first,
      endLine: last,
      lineId: codeLineAnchorId(path, first),
    });
    expect(code && anchorNamesPath(code, path)).toBe(true);
    const cardId = diffFileAnchorId(path);
    for (const side of ["new", "del"] as const) {
      expect(parseDiffLineAnchor(diffLineRangeHash(cardId, first, last, side))).toEqual({
        cardId,
        lineId: diffLineAnchorId(cardId, first, side),
        startLine: first,
        endLine: last,
        side,
        endSide: side,
      });
    }
  });
});

it("tells files of a diff apart whose names it can't write", () => {
  // `a_.b` and `a._b` both become `a__b`; underscores are listed among the lost characters too, so
  // the endings `~5f.2e` and `~2e.5f` differ. README.md shares its anchor with none and stays
  // without an ending.
  const paths = ["冬.md", "a_.b", "a._b", "西.md", "README.md"];
  const ids = diffFileAnchorIds(paths);
  expect(new Set(ids).size).toBe(paths.length);
  expect(ids.at(-1)).toBe("diff-README_md");
  for (const cardId of ids)
    expect(parseDiffLineAnchor(diffLineRangeHash(cardId, 5, 7, "new"))?.cardId).toBe(cardId);
});

it("reads links that name a file alone, and leaves others to their pages", () => {
  expect(parseCodeLineAnchor("#code-src_main_rs")).toMatchObject({
    sanitisedPath: "src_main_rs",
    startLine: null,
  });
  expect(parseDiffLineAnchor("diff-a_txt")).toMatchObject({ cardId: "diff-a_txt", side: null });
  expect(parseDiffLineAnchor("#diff-a_txt_DL4-L9")).toMatchObject({
    side: "del",
    startLine: 4,
    endSide: "new",
    endLine: 9,
  });
  expect(parseCodeLineAnchor("#installation")).toBeNull();
  expect(parseDiffLineAnchor("#code-a_L1")).toBeNull();
});
