import type { NostrEvent } from "applesauce-core/helpers/event";
import { describe, expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import {
  buildReplyTree,
  buildThreadFor,
  countThreadReplies,
  getNip10Root,
  getNip10RootId,
  getReplyParentId,
  isInItemThread,
  type ReplyTreeNode,
} from "./reply-tree";

const id = (name: string) => name.padEnd(64, "0");
const event = (name: string, tags: string[][] = [], created_at = 1): NostrEvent =>
  sampleEvent({
    kind: 1111,
    id: id(name),
    tags: tags.map(([tag = "", to = "", ...rest]) => [tag, id(to), ...rest]),
    created_at,
  });
const outline = (nodes: ReplyTreeNode[]): string =>
  nodes
    .map(({ event, children, missingParent, mention }) => {
      const marks = `${missingParent ? "?" : ""}${mention ? "~" : ""}`;
      return event.id.replace(/0+$/, "") + marks + (children.length > 0 ? `(${outline(children)})` : "");
    })
    .join(" ");

describe("reading references", () => {
  it.each([
    [
      "marked root after another tag",
      [
        ["e", "x", "", "reply"],
        ["e", "r", "", "root"],
      ],
      "r",
      "r",
      "x",
    ],
    ["only a reply marker", [["e", "x", "", "reply"]], "x", "x", "x"],
    ["a fifth field", [["e", "r", "", "root", "author"]], "r", "r", "r"],
    [
      "unmarked tags",
      [
        ["e", "r"],
        ["e", "x"],
      ],
      "r",
      "r",
      "r",
    ],
    ["only a mention", [["e", "m", "", "mention"]], undefined, "m", undefined],
    [
      "a comment",
      [
        ["E", "r", "", "author"],
        ["e", "x", "", "author"],
      ],
      undefined,
      "x",
      "x",
    ],
  ])("of %s", (_, tags, root, rootId, parent) => {
    const read = event("a", tags);
    expect([getNip10Root(read), getNip10RootId(read), getReplyParentId(read)]).toEqual(
      [root, rootId, parent].map((name) => name && id(name)),
    );
  });

  it.each([
    [["E", "r"], true],
    [["e", "r"], true],
    [["e", "r", "", "reply"], true],
    [["e", "r", "", "mention"], false],
    [["q", "r"], false],
  ])("%j is in the thread: %s", (tag, expected) => {
    expect(isInItemThread(event("a", [tag]), id("r"))).toBe(expected);
  });
});

describe("reply trees", () => {
  it("orders answers by time and hangs orphans under the root", () => {
    const tree = buildReplyTree([
      event(
        "late",
        [
          ["E", "r"],
          ["e", "r"],
        ],
        9,
      ),
      event("r"),
      event(
        "early",
        [
          ["E", "r"],
          ["e", "r"],
        ],
        2,
      ),
      event(
        "orphan",
        [
          ["E", "r"],
          ["e", "gone", "", "reply"],
        ],
        5,
      ),
      event(
        "deep",
        [
          ["E", "r"],
          ["e", "early"],
        ],
        3,
      ),
      event("elsewhere", [["e", "gone", "", "reply"]]),
    ]);
    expect(outline(tree)).toBe("r(early(deep) orphan? late) elsewhere?");
  });

  it("misses nobody whom a comment on a later patch might answer", () => {
    const review = event("review", [
      ["E", "r"],
      ["e", "patch2"],
    ]);
    review.tags.push(["k", "1617"]);
    expect(outline(buildReplyTree([event("r"), review]))).toBe("r(review)");
  });

  it("shows a quoting event under each event it quotes, and its answers once", () => {
    const tree = buildReplyTree([
      event("a"),
      event("b"),
      event("m", [
        ["q", "a"],
        ["q", "b"],
      ]),
      event("x", [["e", "m"]]),
    ]);
    expect(outline(tree)).toBe("a(m~(x)) b(m~)");
  });

  it("stays small when events quote one another", () => {
    const events = Array.from({ length: 60 }, (_, i) =>
      event(
        `e${i}x`,
        i < 2
          ? []
          : [
              ["q", `e${i - 1}x`],
              ["q", `e${i - 2}x`],
            ],
      ),
    );
    const replies = buildReplyTree(events).reduce((sum, node) => sum + countThreadReplies(node), 0);
    expect(replies).toBeLessThan(120);
  });

  it("counts answers at any depth", () => {
    const chain = Array.from({ length: 20_000 }, (_, i) =>
      event(`c${i}x`, [["e", i === 0 ? "r" : `c${i - 1}x`]]),
    );
    const thread = buildThreadFor(event("r", [["e", "earlier", "", "reply"]]), chain);
    expect(thread?.missingParent).toBeUndefined();
    expect(thread && countThreadReplies(thread)).toBe(20_000);
  });
});
