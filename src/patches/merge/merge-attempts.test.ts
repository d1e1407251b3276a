/*
 * Checks how findStateToBuildOn chooses between the latest signed state and an older one, first by
 * what the git servers have, then by the page's own failed attempt. States are signed at fixed
 * times from 100 to 300, so their order is certain. A server is a map from branch to commit, or
 * undefined when it doesn't answer.
 */
import { expect, test } from "vitest";
import { branchRef } from "@/lib/ref-name";
import { person } from "../../../world/people";
import { findStateToBuildOn, type MergeAttempt } from "./merge-attempts";

type Refs = Record<string, string>;
/**
 * A commit is written as one letter: "b" becomes forty of them, as long as a SHA-1 id.
 */
const id = (letter: string) => letter.repeat(40);
const sign = (name: string, created_at: number, refs: Refs) =>
  person(name).sign({
    kind: 30618,
    created_at,
    tags: [
      ["d", "garden"],
      ...Object.entries(refs).map(([ref, letter]) => [`refs/heads/${ref}`, id(letter)]),
    ],
  });
const serverWith = (refs: Refs | undefined) =>
  refs && new Map(Object.entries(refs).map(([ref, letter]) => [branchRef(ref), { commitId: id(letter) }]));

const lost = { main: "f", docs: "a" };
const pushed = { main: "b", docs: "a", notes: "b" };
// The older state needs more than half of the servers. With one of three behind, 2 * 2 > 3 holds;
// with two behind, 1 * 2 > 3 doesn't. In the fifth row two of three follow it, but the third has
// "next" at "c", which only the latest state names. Without servers, 0 > 0 fails.
test.each<[what: string, servers: (Refs | undefined)[], isLatestLeft: boolean]>([
  ["the servers took another push", [pushed, pushed], true],
  ["one of them is behind", [pushed, pushed, { main: "0", docs: "0" }], true],
  ["most are behind", [pushed, { main: "0" }, { main: "0" }], false],
  ["most don't answer", [pushed, undefined, undefined], false],
  ["they have what was signed between the two", [pushed, pushed, { main: "c", docs: "a", next: "c" }], false],
  ["some server has the latest state's commit, or none answers", [], false],
])(
  "a lost state is left for the one before it only where nothing goes with it: %s",
  (_, servers, isLatestLeft) => {
    const latest = sign("ada", 200, { ...lost, next: "c" });
    const before = sign("ben", 100, pushed);
    const found = findStateToBuildOn(latest, [latest, before], undefined, servers.map(serverWith));
    expect(found).toEqual(
      isLatestLeft ? { state: before, lostStates: [latest] } : { state: latest, lostStates: [] },
    );
  },
);

test("after a second attempt in vain, what was lost before it stays out of the next", () => {
  const [first, before] = [sign("ada", 200, lost), sign("ben", 100, pushed)];
  const second = sign("chioma", 300, { ...pushed, main: "e" });
  const attempt = {
    announced: second,
    base: { state: before, lostStates: [first] },
    branch: { head: id("b"), signedHead: id("b") },
    isPushed: false,
  };
  // No servers are given, so the attempt alone can rule a state out.
  const findState = (last: MergeAttempt) => findStateToBuildOn(second, [first, before, second], last, []);
  expect(findState(attempt)).toEqual({ state: before, lostStates: [second, first] });
  // Once pushed, the attempt no longer speaks against its state, and without servers nothing else
  // does.
  expect(findState({ ...attempt, isPushed: true })).toEqual({ state: second, lostStates: [] });
});
