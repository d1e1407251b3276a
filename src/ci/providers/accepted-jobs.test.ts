/*
 * Checks acceptanceEvidence against a run that is built anew for each row. A row gives the events
 * of the viewer's network, the repository that the run is for and how much evidence is expected.
 * Only ada is followed, and she maintains tools but not garden, which sets the rows apart.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { expect, it } from "vitest";
import { buildCiRuns } from "@/events/ci/ci-run-groups";
import { repoCoordinate } from "@/events/coordinates";
import { sampleEvent } from "@/events/sample-event";
import { acceptanceEvidence } from "./accepted-jobs";

const [ada, stranger, loom, runner] = ["a", "b", "c", "d"].map((digit) => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
];
const [tools, garden] = [repoCoordinate(ada, "tools"), repoCoordinate(stranger, "garden")];
const repositories = [tools, garden].map((coordinate) => ({
  confirmedMaintainers: [coordinate === tools ? ada : stranger],
  confirmedMaintainerCoordinates: [coordinate],
}));
/**
 * The p tag names loom, which also signs the run below, so a request and the run agree on the
 * coordinator.
 */
const ask = (pubkey: string, kind: number, coordinate: string, ...tags: string[][]) =>
  sampleEvent({ kind, pubkey, created_at: 10, tags: [["a", coordinate], ["p", loom], ...tags] });
const retried = ask(ada, 9840, tools, ["w", "audit.yml"]);

it.each<[string, NostrEvent[], string, number]>([
  ["what a followed maintainer asked for", [ask(ada, 9843, tools)], tools, 1],
  ["a provider that nobody asked for", [], tools, 0],
  ["the wish of somebody else", [ask(stranger, 9843, garden)], garden, 0],
  ["a request of no maintainer", [ask(ada, 9843, garden)], garden, 0],
  ["a request for another repository", [ask(ada, 9843, tools)], garden, 0],
  ["the repetition of another run", [retried], tools, 0],
])("tells %s from its runs", (_, events, coordinate, count) => {
  const about = [
    ["a", coordinate],
    ["w", "ci.yml"],
  ];
  // The times follow the course of a run: asked at 10, started at 20, job result at 30, workflow
  // result at 40.
  const job = sampleEvent({ kind: 9841, pubkey: runner, created_at: 30, tags: [...about, ["job", "test"]] });
  // Only the last row adds this tag. It names a request for audit.yml while the run is for ci.yml,
  // so no evidence is expected.
  const named = ["q", retried.id, "", ada, "manual-trigger"];
  const tags = [...about, ["started_at", "20"], ["q", job.id], ...(events.includes(retried) ? [named] : [])];
  const runs = buildCiRuns([sampleEvent({ kind: 9842, pubkey: loom, created_at: 40, tags })], [], [job]);
  expect(acceptanceEvidence(runs, { people: [ada], repositories, events })).toHaveLength(count);
});
