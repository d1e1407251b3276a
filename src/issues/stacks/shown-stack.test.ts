/*
 * Builds stack maps from a short notation and compares the title, markers and subjects of the
 * resulting stack as one string.
 */
import { expect, test } from "vitest";
import type { PrStackEntry } from "@/events/threads/pull-request-stacks";
import { shownStack } from "./shown-stack";

/** "b<a" stands on a; "b<a|x" on one of the two. */
function stackOf(...links: string[]) {
  const item = (rootId: string) => ({ rootId, subject: rootId });
  return new Map(
    links.map((link): [string, PrStackEntry] => {
      // "b<a|x" gives the child b, the parent a and the other parent x; without a "|" nothing is
      // left over and the entry is matched.
      const [child = "", below = ""] = link.split("<");
      const [parent = "", ...others] = below.split("|");
      if (others.length === 0)
        return [child, { status: "matched", child: item(child), parents: [item(parent)] }];
      return [child, { status: "ambiguous", child: item(child), parents: [parent, ...others].map(item) }];
    }),
  );
}

// With "b<a" and "c<b", b has one parent and one child, so the chain is numbered and b is 2 of 3.
// A second child d ends the numbering at b and lists c and d as branches.
test.each([
  ["in the middle", ["b<a", "c<b"], "b", "Part of an inferred 3-PR stack · 2 of 3: 1a 2b 3c"],
  ["with one of two below it", ["b<a|x", "c<b", "d<b"], "b", "Possible stack parents: ?a ?x"],
  ["that may be below another", ["b<a|x"], "a", "Possible stacked children: ?b"],
  ["below two others", ["b<a", "c<b", "d<b"], "b", "Inferred stack branches: 1a 2b ↳c ↳d"],
  ["in a circle", ["a<b", "b<a"], "a", undefined],
  ["alone", ["c<b"], "a", undefined],
])("tells of a pull request %s", (_, links, id, expected) => {
  const shown = shownStack(stackOf(...links), id);
  const members = shown?.members.map(({ marker, subject }) => marker + subject).join(" ");
  expect(shown && `${shown.title}: ${members}`).toBe(expected);
});
