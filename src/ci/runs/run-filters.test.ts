/*
 * Tries filters, search and the choices on offer against the same three runs, which are built from
 * sample events through buildCiRuns as real groups. Expected results are positions in that list: 0
 * is a push to main that ada asked for, 1 a pull request, both by mill, and 2 a tag built by
 * drift, a stranger to the maintainers.
 */
import { describe, expect, it } from "vitest";
import { buildCiRuns } from "@/events/ci/ci-run-groups";
import { sampleEvent } from "@/events/sample-event";
import { coordinatorOptions, showsOnlyUnassociated } from "./coordinator-scopes";
import {
  NO_FILTERS,
  PULL_REQUESTS,
  passesRunFilters,
  type RunEntry,
  type RunFilters,
  runFilterChoices,
  runSearch,
  runStartedAt,
} from "./run-filters";

const [ada, mill, drift] = ["a", "b", "c"].map((letter) => letter.repeat(64)) as [string, string, string];

function entry(
  name: string,
  pubkey: string,
  level: RunEntry["level"],
  tags: string[][],
  requester?: string,
): RunEntry {
  const event = sampleEvent({
    kind: 9842,
    pubkey,
    created_at: 900,
    tags: [["w", `.ci/${name}.yml`], ["conclusion", "success"], ...tags],
  });
  // One event must give one run; the check below stops a broken sample here instead of in some
  // later expectation.
  const [run] = buildCiRuns([event], [], []);
  if (!run) throw new Error("no run");
  return { run, startedAt: runStartedAt(run), requester, level };
}

const entries = [
  entry(
    "fix-links",
    mill,
    "requested",
    [
      ["r", "refs/heads/main"],
      ["o", "push"],
      ["started_at", "300"],
    ],
    ada,
  ),
  entry("test", mill, "requested", [
    ["E", "1".repeat(64)],
    ["r", "refs/heads/main"],
    ["queued_at", "200"],
  ]),
  entry("test", drift, "unassociated", [
    ["r", "refs/tags/v1"],
    ["conclusion", "failure"],
  ]),
];
/**
 * Looks entries up by identity, so filters and search have to hand back the same objects; a copy
 * would show as -1.
 */
const found = (shown: readonly RunEntry[]) => shown.map((shownEntry) => entries.indexOf(shownEntry));

describe("runs of a repository", () => {
  it("count from when they started, or were queued, or else were told of", () => {
    const inYearsToCome = entry("test", drift, "unassociated", [["started_at", "4000000000"]]);
    // The third has no time of its own and takes the 900 of its event; the fourth claims
    // 4000000000 and is held down to 900.
    expect([...entries, inYearsToCome].map(({ startedAt }) => startedAt)).toEqual([300, 200, 900, 900]);
  });

  // Run 1 names refs/heads/main too, but its pull request comes first in the filter key, so the
  // branch finds run 0 alone.
  it.each<[string, Partial<RunFilters>, number[]]>([
    ["all", {}, [0, 1, 2]],
    ["of coordinators that maintainers chose", { scope: "related" }, [0, 1]],
    ["of one coordinator", { scope: drift }, [2]],
    ["of a branch, without its pull requests", { ref: "refs/heads/main" }, [0]],
    ["of pull requests", { ref: PULL_REQUESTS }, [1]],
    ["of a workflow and a coordinator", { workflow: ".ci/test.yml", coordinators: [mill] }, [1]],
    ["that somebody asked for", { requesters: [ada] }, [0]],
  ])("can be had %s", (_, filters, expected) => {
    expect(found(entries.filter((one) => passesRunFilters(one, { ...NO_FILTERS, ...filters })))).toEqual(
      expected,
    );
  });

  // All words must occur, in any order and any field: "fix" is in the workflow's name and "main"
  // in the branch. Search still sees the branch of a pull request, so "main success" finds run 1
  // as well.
  it.each([
    ["fix main", [0]],
    ["pull request", [1]],
    ["  DRIFTWOOD ", [2]],
    ["main success", [0, 1]],
    ["main nothing", []],
  ])("are found by %j", (query, expected) => {
    const search = runSearch(new Map([[drift, { name: "Driftwood CI" }]]));
    expect(found(search(entries, query))).toEqual(expected);
  });

  it("offer what they have to choose from, pull requests last", () => {
    // Sorting alone would put "pull requests" first, as p comes before r.
    expect(runFilterChoices(entries).refs).toEqual(["refs/heads/main", "refs/tags/v1", PULL_REQUESTS]);
  });
});

it("names coordinators that are there first, and warns when only strangers are left", () => {
  const options = coordinatorOptions(entries, new Map([[drift, "ready"]]));
  // Drift leads with one run against two, because it is the one given as ready.
  expect(options.map(({ pubkey, runCount }) => [pubkey, runCount])).toEqual([
    [drift, 1],
    [mill, 2],
  ]);
  // "all" is false as long as mill is among the options; with drift alone, below, it turns true.
  expect(
    ["all", "related", "unassociated", drift, mill].map((scope) => showsOnlyUnassociated(options, scope)),
  ).toEqual([false, false, true, true, false]);
  expect(showsOnlyUnassociated(options.slice(0, 1), "all")).toBe(true);
});
