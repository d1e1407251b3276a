/*
 * Checks that a former maintainer's word counts for what ran while they were there, and for
 * nothing later. Both tests use A's repository, where B's time runs from 100,000 to 200,000. The
 * first sends signed controls through the coordinator look-up and asks which request stands behind
 * a run; the second asks whether a run belongs to the team at all. Event times keep 10,000 seconds
 * or more from either end, so the allowance for differing clocks decides no case.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { expect, it } from "vitest";
import { A, announcement, B, C, repositoryOf } from "@/events/authority/test-announcements";
import { buildCiRuns } from "@/events/ci/ci-run-groups";
import { sampleEvent } from "@/events/sample-event";
import { findRepositoryCoordinators } from "../coordinators/coordinator-state";
import { isAlsoForOthers, isRunFor } from "./maintainer-requests";
import { maintainerRequestBehind } from "./run-request";

/** B helped A to maintain it for a while. */
const [JOINED, LEFT] = [100_000, 200_000];
const repo = repositoryOf(A, announcement(A, `M A | m B ${JOINED} ${LEFT}`), announcement(B, "m B | m A"));
const control = (kind: number, pubkey: string, created_at: number) =>
  sampleEvent({
    kind,
    pubkey,
    created_at,
    tags: [
      ["a", repo.selectedCoordinate],
      ["p", C],
    ],
  });

// In the fifth row A's own request from 110,000 still covers a run at 210,000, though B's has
// lapsed. In the last, B withdrew it at 150,000, while still a maintainer, and leaving later
// doesn't bring it back.
it.each<[string, NostrEvent[], ranAt: number, isCovered: boolean, isRequested: boolean]>([
  ["speaks for what ran while they were there", [control(9843, B, 150_000)], 160_000, true, false],
  ["ends when they leave", [control(9843, B, 150_000)], 210_000, false, false],
  ["counts only if they were there already", [control(9843, B, 90_000)], 150_000, false, false],
  ["counts no more after that", [control(9843, B, 210_000)], 220_000, false, false],
  ["leaves that of others", [control(9843, A, 110_000), control(9843, B, 150_000)], 210_000, true, true],
  ["is taken back for good", [control(9843, A, 110_000), control(9844, B, 150_000)], 210_000, false, false],
])("what a former maintainer asked of a service %s", (_, events, ranAt, isCovered, isRequested) => {
  const { serviceControls, currentlyRequestedCoordinatorPubkeys } = findRepositoryCoordinators(
    events,
    {
      coordinates: repo.confirmedMaintainerCoordinates,
      selectedCoordinate: repo.selectedCoordinate,
      maintainers: repo.confirmedMaintainers,
      roleHistory: repo.roleHistory,
    },
    300_000,
  );
  const tags = [
    ["a", repo.selectedCoordinate],
    ["started_at", `${ranAt}`],
  ];
  const [run] = buildCiRuns([sampleEvent({ kind: 9842, pubkey: C, tags })], [], []);
  const request = run && maintainerRequestBehind(run, repo, { requests: new Map(), serviceControls });
  // Puts the beginning at 250,000, after B left, whatever start the run claims. B's request covers
  // the run at 160,000 in the first row, but not this one.
  const writtenSince = { requests: new Map(), serviceControls, beginningOf: () => LEFT + 50_000 };
  const ofNewCommit = run && maintainerRequestBehind(run, repo, writtenSince);
  expect(ofNewCommit !== undefined).toBe(isRequested); // whatever date a former maintainer puts on it
  expect([request !== undefined, currentlyRequestedCoordinatorPubkeys.has(C)]).toEqual([
    isCovered,
    isRequested,
  ]);
});

it("keeps what ran under the copy of a lead who has left, and not what they run there since", () => {
  // A leads until 100,000, helps until 200,000 and is then gone, while B takes over the lead.
  const founded = `M A 10 ${JOINED} | M B ${JOINED} | m A ${JOINED} ${LEFT} | m B 10 ${JOINED}`;
  const team = repositoryOf(B, announcement(A, founded), announcement(B, founded));
  const isTheirs = (time: number) =>
    buildCiRuns(
      [sampleEvent({ kind: 9842, created_at: time, tags: [["a", repo.selectedCoordinate]] })],
      [],
      [],
    ).map((run) => isRunFor(run, team) && !isAlsoForOthers(run, team));
  expect([50_000, 150_000, LEFT + 50_000].flatMap(isTheirs)).toEqual([true, true, false]);
});
