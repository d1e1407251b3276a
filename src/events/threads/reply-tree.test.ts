/*
 * Checks how events are hung under those they answer or mention, and how the answers are counted.
 * Events are built from short names that become ids, and `outline` writes the finished tree as one
 * line of those names, so that order, nesting and marks are compared at once.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { describe, expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import {
  buildReplyTree,
  buildThreadFor,
  countThreadReplies,
  getReplyParentId,
  type ReplyTreeNode,
} from "./reply-tree";

/**
 * The name in hex, filled up with zeros to the 64 digits of an id; `nameOf` turns it back and cuts
 * off the zero bytes.
 */
const id = (name: string) => Buffer.from(name).toString("hex").padEnd(64, "0");
const nameOf = ({ id }: NostrEvent) => Buffer.from(id, "hex").toString().replace(/\0+$/, "");
/**
 * The second field of each tag is taken for a name and turned into an id, so other values can't be
 * passed in here.
 */
const event = (name: string, tags: string[][] = [], created_at = 1): NostrEvent =>
  sampleEvent({
    kind: 1111,
    id: id(name),
    tags: tags.map(([tag = "", to = "", ...rest]) => [tag, id(to), ...rest]),
    created_at,
  });
/**
 * Answers stand in brackets, `?` marks a missing parent and `~` a mention.
 */
const outline = (nodes: ReplyTreeNode[]): string =>
  nodes
    .map(({ event, children, missingParent, mention }) => {
      const marks = `${missingParent ? "?" : ""}${mention ? "~" : ""}`;
      return nameOf(event) + marks + (children.length > 0 ? `(${outline(children)})` : "");
    })
    .join(" ");

it.each([
  [
    "marked reply after the root",
    [
      ["e", "r", "", "root"],
      ["e", "x", "", "reply"],
    ],
    "x",
  ],
  ["a fifth field", [["e", "r", "", "root", "author"]], "r"],
  [
    "unmarked tags",
    [
      ["e", "r"],
      ["e", "x"],
    ],
    "r",
  ],
  ["only a mention", [["e", "m", "", "mention"]], undefined],
  [
    "a comment",
    [
      ["E", "r", "", "author"],
      ["e", "x", "", "author"],
    ],
    "x",
  ],
])("finds the parent in %s", (_, tags, parent) => {
  // Without a parent the expected value stays undefined and isn't made into an id.
  expect(getReplyParentId(event("a", tags))).toBe(parent && id(parent));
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
    // Under the root the times run 2, 5, 9, whatever the order of input. The last event names no
    // root at hand and stays at the top.
    expect(outline(tree)).toBe("r(early(deep) orphan? late) elsewhere?");
  });

  it("misses nobody whom a comment on a later patch might answer", () => {
    const review = event("review", [
      ["E", "r"],
      ["e", "patch2"],
    ]);
    // Added afterwards because `event` would turn the kind number into an id, and the comment
    // would then be marked as missing its parent.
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
    // The answer hangs under the first copy only; the second has no children of its own.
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
    // 58 events quote two others each, which makes 116 places in the tree. With answers repeated
    // under each copy, the number would grow like the Fibonacci numbers.
    const replies = buildReplyTree(events).reduce((sum, node) => sum + countThreadReplies(node), 0);
    expect(replies).toBeLessThan(120);
  });

  it("counts answers at any depth", () => {
    // Deep enough that counting by recursion could run out of call stack.
    const chain = Array.from({ length: 20_000 }, (_, i) =>
      event(`c${i}x`, [["e", i === 0 ? "r" : `c${i - 1}x`]]),
    );
    const thread = buildThreadFor(event("r", [["e", "earlier", "", "reply"]]), chain);
    // The root answers an event that isn't in the list, but at the head of its own thread that
    // mark is taken away.
    expect(thread?.missingParent).toBeUndefined();
    expect(thread && countThreadReplies(thread)).toBe(20_000);
  });
});
