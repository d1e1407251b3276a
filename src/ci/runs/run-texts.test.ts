/*
 * Checks the functions that turn CI records into what people read about a run: timing phrases, the
 * kept end of a log, the hash of an artifact and the address of a site preview. Sample events go
 * through buildCiRuns first where a run is needed, so these cases also cover how tags become runs.
 * The clock is frozen for the whole file, because the relative times depend on it.
 */
import { expect, it, vi } from "vitest";
import { buildCiRuns } from "@/events/ci/ci-run-groups";
import { findNsitePreview } from "@/events/ci/nsite-preview";
import { sampleEvent } from "@/events/sample-event";
import { artifactSha256FromUrl } from "./artifact-hash";
import { splitLogTail } from "./job-log-tail";
import { pendingRunTimingText, runStatusTimingText } from "./run-timing-text";

// The clock stands at 1000 seconds, the same moment that the pending cases pass as nowSeconds. An
// event created at 700 is thus 300 seconds old, which reads as 5 minutes ago.
vi.useFakeTimers({ now: 1000_000 });

// Started at 935 means 65 seconds, or 1m 5s. The start 1e400 is no finite number, so the queue
// time 935 takes its place. A start at 1120 lies ahead of the clock and yields no duration, hence
// the other wording. The failed run took 700 - 605 = 95 seconds; the successful one leaves that
// out.
it.each([
  [
    "queued 5 minutes ago (queue position 3)",
    [
      ["status", "queued"],
      ["queued_at", "700"],
      ["queue", "3"],
    ],
  ],
  [
    "running for 1m 5s",
    [
      ["status", "in_progress"],
      ["queued_at", "700"],
      ["started_at", "935"],
    ],
  ],
  [
    "running for 1m 5s",
    [
      ["status", "in_progress"],
      ["queued_at", "935"],
      ["started_at", "1e400"],
    ],
  ],
  [
    "started less than a minute ago",
    [
      ["status", "in_progress"],
      ["started_at", "1120"],
    ],
  ],
  [
    "failed · 1m 35s · 5 minutes ago",
    [
      ["conclusion", "failure"],
      ["started_at", "605"],
    ],
  ],
  [
    "successful 5 minutes ago",
    [
      ["conclusion", "success"],
      ["started_at", "605"],
    ],
  ],
])("says %j of a run", (text, tags) => {
  // The first tag decides the kind of event, so a pending case must list its status before its
  // times.
  const isPending = tags[0]?.[0] === "status";
  const event = sampleEvent({ kind: isPending ? 39842 : 9842, created_at: 700, tags });
  const [run] = buildCiRuns([event], [event], []);
  expect(run?.pendingRun ? pendingRunTimingText(run.pendingRun, 1000) : run && runStatusTimingText(run)).toBe(
    text,
  );
});

// A count of 400 digits is too large for a finite number: the marker still goes, but no count is
// given. A marker that is not at the very start is ordinary log text.
it.each([
  ["[log-tail omitted=2048]\nend", { text: "end", omittedBytes: 2048 }],
  [`[log-tail omitted=${"9".repeat(400)}]\nend`, { text: "end" }],
  ["x\n[log-tail omitted=1]\n", { text: "x\n[log-tail omitted=1]\n" }],
])("knows a log of which only the end was kept", (saved, expected) => {
  expect(splitLogTail(saved)).toEqual(expected);
});

it("takes the hash of an artifact from its address", () => {
  // Four characters 16 times make the 64 of a hash, and their mixed case is kept. The second
  // address has 65 hex digits, the third is no full address.
  const hash = "0aF3".repeat(16);
  const addresses = [`https://x.example/${hash}.tar.gz`, `https://x.example/${hash}0`, `/${hash}`];
  expect(addresses.map(artifactSha256FromUrl)).toEqual([hash, undefined, undefined]);
});

it("offers only a site that a successful job published, at an address that hides nothing", () => {
  const job = (conclusion: string, ...outputs: string[][]) =>
    sampleEvent({
      kind: 9841,
      tags: [
        ["job", outputs.join()],
        ["conclusion", conclusion],
        ...outputs.map((output) => ["output", ...output]),
      ],
    });
  // Each output but the last fails one condition: its job failed, its name does not fit, it lacks
  // https, or a user name before the @ disguises the real host.
  const jobs = [
    job("failure", ["nsite", "https://failed.example"]),
    job(
      "success",
      ["nsites", "https://other.example"],
      ["nsite", "http://plain.example"],
      ["nsite", "https://bank.example@trap.example"],
      ["nsite_docs", "https://docs.example"],
    ),
  ];
  const result = sampleEvent({ kind: 9842, tags: jobs.map(({ id }) => ["q", id]) });
  expect(findNsitePreview(buildCiRuns([result], [], jobs))?.url).toBe("https://docs.example/");
});
