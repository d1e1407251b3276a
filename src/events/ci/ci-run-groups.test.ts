/*
 * Feeds sample result, progress and job events through `buildCiRuns`, then checks which runs come
 * out, in which order, and with which jobs, times and display states. The remaining tests need no
 * events: they check how many statuses become one, how unknown conclusions are read and how a
 * workflow is named.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { describe, expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { buildCiRuns, getRunTiming, runDisplayState, workflowNameFromPath } from "./ci-run-groups";
import { aggregateCiStatus, normalizeCiConclusion, summarizeJobStatuses } from "./ci-status";

const result = (created_at: number, ...tags: string[][]) => sampleEvent({ kind: 9842, created_at, tags });
const progress = (created_at: number, status: string, ...tags: string[][]) =>
  sampleEvent({ kind: 39842, created_at, tags: [["status", status], ...tags] });
const job = (conclusion: string, created_at: number, ...tags: string[][]) =>
  sampleEvent({ kind: 9841, created_at, tags: [["conclusion", conclusion], ...tags] });
/**
 * The id is in capitals because jobs must be found whatever its case; the last element, when
 * filled, names the job in place of the job event's own id.
 */
const q = (event: NostrEvent, jobId = "") => ["q", event.id.toUpperCase(), "", "", jobId];

describe("runs", () => {
  it("join the newest result of each job to the run that names it", () => {
    // The two `test` jobs compete and the one of 20 wins over that of 10; the third gets its name
    // `lint` from the reference. The last is newer than all of them but no run refers to it, so it
    // must not show up.
    const jobs = [
      job("failure", 10, ["job", "test"], ["started_at", "5.9"]),
      job("success", 20, ["job", "test"], ["started_at", "15s"]),
      job("success", 15, ["w", "ci.yml"]),
      job("failure", 99),
    ];
    const [run, ...others] = buildCiRuns(
      [
        result(
          30,
          ["conclusion", "success"],
          ...jobs.slice(0, 2).map((event) => q(event)),
          ...jobs.slice(2, 3).map((event) => q(event, "lint")),
        ),
      ],
      [],
      jobs,
    );
    expect(others).toEqual([]);
    expect(run?.jobs.map(({ jobId, status }) => `${jobId} ${status}`)).toEqual([
      "lint success",
      "test success",
    ]);
    // The result has no start of its own, so the earliest of the kept jobs counts; 5.9 went with
    // the displaced `test` job. The end is the date of the result, 30.
    expect(run && getRunTiming(run)).toEqual({ startedAt: 15, completedAt: 30 });
  });

  // Columns are results, progress and expected states, newest first. Progress disappears when
  // exactly one result shares its identity; with two, it may belong to a third attempt and stays.
  // Without run ids, the queue time and tags such as `c` decide, so only the progress for `x`
  // gives way. A result without a conclusion shows as a failure.
  it.each<[string, NostrEvent[], NostrEvent[], string[]]>([
    ["under way", [], [progress(10, "in_progress", ["d", "1"])], ["running"]],
    ["in the queue", [], [progress(10, "queued", ["d", "1"])], ["queued"]],
    ["concluded", [], [progress(10, "concluded", ["d", "1"])], []],
    ["expired", [], [progress(10, "queued", ["d", "1"], ["expiration", "99"])], []],
    [
      "with its result",
      [result(20, ["r", "1"], ["conclusion", "timed_out"])],
      [progress(10, "queued", ["d", "1"])],
      ["failure"],
    ],
    [
      "with two results",
      [result(30, ["r", "1"]), result(20, ["r", "1"])],
      [progress(10, "queued", ["d", "1"])],
      ["failure", "failure", "queued"],
    ],
    [
      "without ids",
      [result(20, ["queued_at", "5"], ["c", "x"], ["conclusion", "success"])],
      [
        progress(10, "queued", ["c", "x"], ["queued_at", "5"]),
        progress(9, "queued", ["c", "y"], ["queued_at", "5"]),
      ],
      ["success", "queued"],
    ],
  ])("%s", (_, results, runs, states) => {
    expect(buildCiRuns(results, runs, []).map(runDisplayState)).toEqual(states);
  });
});

it("puts many statuses into one", () => {
  expect(aggregateCiStatus([])).toBeUndefined();
  expect(aggregateCiStatus(["skipped", "success"])).toBe("success");
  expect(aggregateCiStatus(["success", "pending", "cancelled"])).toBe("pending");
  expect(summarizeJobStatuses([{ status: "success" }, { status: "failure" }, { status: "failure" }])).toBe(
    "2 failed, 1 successful",
  );
  // `pending` is a status but no way to end, and `toString` would be found by a careless lookup on
  // a plain object; both must come out as failures.
  expect(["success", "pending", "toString", undefined].map(normalizeCiConclusion)).toEqual([
    "success",
    "startup_failure",
    "startup_failure",
    "startup_failure",
  ]);
});

// When stripping the folder or the ending would leave nothing, the longer text is kept: `.yml`
// stays whole, and so does `x/`.
it.each([
  [".github/workflows/ci.YAML", "ci"],
  ["x/.yml", ".yml"],
  ["x/", "x/"],
  [undefined, "(workflow)"],
])("names the workflow at %s %s", (path, name) => {
  expect(workflowNameFromPath(path)).toBe(name);
});
