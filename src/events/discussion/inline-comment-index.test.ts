/*
 * Follows inline comments from writing to lookup: the factories build them, the parser reads their
 * place back, and the index sorts them into files, replies and resolution markers. Lines are then
 * matched against stored ranges and threads are flattened from the replies. Samples carry just the
 * tags that decide where the index puts them.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { describe, expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import {
  InlineReviewCommentFactory,
  parseInlineCommentLocation,
  ThreadResolutionFactory,
} from "./inline-comment-event";
import {
  buildInlineCommentIndex,
  commentsAtLine,
  commentsEndingAtLine,
  flattenCommentThread,
} from "./inline-comment-index";

const pr = sampleEvent({ kind: 1618, pubkey: "a".repeat(64) });
const update = sampleEvent({ kind: 1619, pubkey: "a".repeat(64), tags: [["E", pr.id]] });
const at = (line: string, side?: string): NostrEvent =>
  sampleEvent({ kind: 1111, tags: [["f", "src/a.ts"], side ? ["line", line, side] : ["line", line]] });

it("reads back the place it writes; the comment belongs to the item, its parent is the version", async () => {
  const location = {
    filePath: "src/a.ts",
    commitId: "c1",
    line: "12-15",
    lineSide: "del",
    repoCoords: ["30617:x:y"],
  } as const;
  // The parent differs from the root here, so the capital tags that would name the update are
  // taken out and those of the pull request are added.
  const comment = sampleEvent(await InlineReviewCommentFactory.forLocation(pr, update, "Why?", location));
  expect(parseInlineCommentLocation(comment)).toEqual({
    filePath: "src/a.ts",
    commitId: "c1",
    line: "12-15",
    lineRange: [12, 15],
    lineSide: "del",
  });
  const named = (name: string) => comment.tags.filter((tag) => tag[0] === name).map((tag) => tag[1]);
  // Each name must give exactly one value, which also proves that no capital tag of the update was
  // left beside the new ones.
  expect(["E", "K", "P", "e", "k", "q"].map(named)).toEqual(
    [pr.id, "1618", pr.pubkey, update.id, "1619", "30617:x:y"].map((value) => [value]),
  );
});

// An empty end falls back to the start, so "12-" covers 12 to 12. Anything after a second dash is
// ignored, and a start that is no number gives no range at all.
it.each([
  ["12", [12, 12]],
  ["12-", [12, 12]],
  ["1-2-3", [1, 2]],
  ["x", undefined],
  ["", undefined],
])("line %j covers %j", (line, range) => {
  expect(parseInlineCommentLocation(at(line)).lineRange).toEqual(range);
});

describe("the index", () => {
  it("finds comments by line, on the side of the diff they are about", () => {
    // The last range would be ruinous if the index listed every line; it is kept as two numbers
    // and compared with the line asked for.
    const [range, old, backwards, endless] = [at("5-7"), at("5-7", "del"), at("9-5"), at("1-9999999999")];
    const index = buildInlineCommentIndex([range, old, backwards, endless]);
    expect(commentsAtLine(index, "src/a.ts", 5)).toEqual([range, endless]);
    // Added and unchanged lines both count as the new side, so "add" finds the same comments as
    // the default.
    expect(commentsAtLine(index, "src/a.ts", 6, "add")).toEqual([range, endless]);
    expect(commentsAtLine(index, "src/a.ts", 6, "del")).toEqual([old]);
    expect(commentsEndingAtLine(index, "src/a.ts", 7)).toEqual([range]);
    expect(commentsEndingAtLine(index, "src/a.ts", 5)).toEqual([]);
    // The backwards range 9-5 is still stored under its file; it is left out only when comments
    // are looked up by line.
    expect(index.byFile.get("src/a.ts")).toHaveLength(4);
  });

  it("knows replies and resolved threads", async () => {
    const head = at("1");
    // With an "e" tag and no "f" tag, these are filed as replies to the comment they name.
    const reply = (to: NostrEvent, created_at: number) =>
      sampleEvent({ kind: 1111, created_at, tags: [["e", to.id]] });
    const [late, early] = [reply(head, 20), reply(head, 10)];
    const deep = reply(early, 30);
    const marker = sampleEvent({ ...(await ThreadResolutionFactory.create(pr, head)), created_at: 50 });
    // Comes after the newer marker in the input, so the expected order depends on sorting by date.
    const older = { ...marker, id: "older", created_at: 40 };
    const index = buildInlineCommentIndex([head, late, early, deep, marker, older]);
    // The early reply is taken first and brings in deep before late has its turn. Deep was also
    // passed in as a starting comment, but by then its id is in the thread and it is skipped.
    expect(flattenCommentThread([head, deep], index)).toEqual([head, early, deep, late]);
    expect(index.resolutionsByThreadId.get(head.id)).toEqual([older, marker]);
    expect(index.total).toBe(6);
  });
});
