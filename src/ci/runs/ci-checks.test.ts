/*
 * Follows a pull request's versions through to its current checks: the versions give a tip commit,
 * buildCiRuns groups the results, and checksOf keeps those whose commit is the tip. The statuses
 * that remain show which version was taken as the newest.
 */
import { expect, it } from "vitest";
import { judgeOfCode } from "@/events/authority/who-may-change-items";
import { buildCiRuns, type CiRunGroup } from "@/events/ci/ci-run-groups";
import { PR_KIND, PR_UPDATE_KIND } from "@/events/event-kinds";
import { newestCode, pullRequestVersions } from "@/events/items/pull-request-versions";
import { sampleEvent } from "@/events/sample-event";
import { checksOf } from "./ci-checks";

it("shows how a pull request's newest commit did, whatever earlier ones did and a stranger publishes later", () => {
  const [author, stranger] = ["a".repeat(64), "b".repeat(64)];
  const version = (kind: number, pubkey: string, ...tags: string[][]) => sampleEvent({ kind, pubkey, tags });
  const root = version(PR_KIND, author, ["c", "first"]);
  // Only the first update moves the tip: the second names no commit and the third isn't the
  // author's. Its upper case must come out as "second" to equal the commit of the result.
  const updates = [
    version(PR_UPDATE_KIND, author, ["c", "SECOND"]),
    version(PR_UPDATE_KIND, author, ["clone", "https://git.example/x.git"]),
    version(PR_UPDATE_KIND, stranger, ["c", "invented"]),
  ];
  const result = (commit: string, conclusion: string) =>
    version(9842, stranger, ["c", commit], ["conclusion", conclusion]);
  const statusesOf = (runs: CiRunGroup[], tip: string | undefined) =>
    checksOf(runs, tip).currentRuns.map(({ status }) => status);
  const statusAfter = (...results: ReturnType<typeof result>[]) => {
    const tip = newestCode(pullRequestVersions(root, updates, judgeOfCode())).tipCommitId;
    return statusesOf(buildCiRuns(results, [], []), tip);
  };
  const [first, second, invented] = [
    result("first", "success"),
    result("second", "failure"),
    result("invented", "success"),
  ] as const;
  expect(statusAfter(first, second, invented)).toEqual(["failure"]);
  // Without a run of the tip the list is empty; the success of "first" isn't carried over.
  expect(statusAfter(first, invented)).toEqual([]);
  expect(statusesOf(buildCiRuns([first], [], []), undefined)).toEqual([]);
});
