/*
 * Covers the logic of the coordinator views that needs no rendering: the wording for a service
 * request, the tally of coordinators by evidence, and the list of repositories that a coordinator
 * is ready for. Most inputs are plain objects with just the fields the case needs; the two
 * controls are built from sample events.
 */
import { describe, expect, it } from "vitest";
import { CiServiceControl } from "@/events/ci/coordinator-records";
import { sampleEvent } from "@/events/sample-event";
import type { CiTrustClassification, CiTrustEvidenceKind } from "../trust/trust-classification";
import { summarizeCoordinatorTrust } from "./coordinator-trust-summary";
import { readyCoordinates } from "./ready-coordinates";
import {
  type ServiceRequestState,
  serviceRequestExplanation,
  serviceRequestHeading,
} from "./service-request-text";

/**
 * Both controls concern the same repository and coordinator, so the kind alone makes one a request
 * and the other a stop.
 */
const control = (kind: number) =>
  new CiServiceControl(
    sampleEvent({
      kind,
      tags: [
        ["a", `30617:${"a".repeat(64)}:docs`],
        ["p", "c".repeat(64)],
      ],
    }),
  );
const [request, stop] = [control(9843), control(9844)];
/**
 * Derives the level from the counts, so a case cannot contradict itself: (0, 0) is unassociated,
 * while (2, 1) is previously requested and also counts as asked to serve.
 */
const runs = (manualRunCount: number, serviceRunCount: number) => ({
  level: manualRunCount + serviceRunCount > 0 ? ("previously-requested" as const) : ("unassociated" as const),
  manualRunCount,
  serviceRunCount,
  wasAskedToServe: serviceRunCount > 0,
  requesterPubkeys: [],
});

// The table pins an order of precedence. A latest control decides the heading whatever the
// availability; without one, "watching" wins over manual runs, so one run there still reads
// "Operator configured". Explanations are matched by fragment, and the comma after "1 individual
// run" makes sure that no plural ending slips in.
describe("what maintainers have to do with a coordinator", () => {
  it.each<
    [ServiceRequestState["latest"], ServiceRequestState["availability"], [number, number], string, string]
  >([
    [request, "ready", [0, 0], "Maintainer requested", "Repository maintainers chose this"],
    [stop, "watching", [0, 0], "Maintainer request stopped", "still chooses to run CI here; only runs"],
    [stop, undefined, [3, 0], "Maintainer request stopped", "was stopped. Only runs"],
    [undefined, "watching", [0, 0], "Operator configured", "without a maintainer request"],
    [undefined, "watching", [1, 0], "Operator configured", "Maintainers started 1 individual run,"],
    [undefined, "ready", [2, 0], "Manual runs requested", "2 individual runs,"],
    [undefined, "ready", [2, 1], "Requested in the past", "1 earlier run happened"],
    [undefined, undefined, [0, 0], "Not maintainer requested", "Maintainers have not asked"],
  ])("%#: %s", (latest, availability, counts, heading, explanation) => {
    const state = { latest, availability, relationship: runs(...counts) };
    expect(serviceRequestHeading(state)).toBe(heading);
    expect(serviceRequestExplanation(state)).toContain(explanation);
  });
});

it("counts each coordinator where its strongest evidence puts it, and unknown ones only when all were asked", () => {
  // Gives each piece of evidence the classification of the whole, so in these cases only the kinds
  // can tell coordinators of one classification apart.
  const known = (
    classification: CiTrustClassification,
    coverage: "complete" | "partial" = "complete",
    ...kinds: CiTrustEvidenceKind[]
  ) => ({
    phase: "settled" as const,
    classification,
    coverage,
    evidence: kinds.map((kind) => ({
      kind,
      classification,
      summary: "",
      detail: "",
      scope: "current" as const,
    })),
  });
  // Coordinator "a" has two kinds of evidence and is counted once, as repository infrastructure,
  // so the domain outranks the old request that places "b". "c" is counted nowhere because its
  // coverage is partial, which leaves "d" as the only one without known context: three counted out
  // of four.
  const resolutions = new Map([
    [
      "a",
      known("operationally-associated", "complete", "historical-maintainer-request", "repository-domain"),
    ],
    ["b", known("operationally-associated", "complete", "historical-maintainer-request")],
    ["c", known("no-known-context", "partial")],
    ["d", known("no-known-context")],
  ]);
  const set = { phase: "settled" as const, coverage: "complete" as const, resolutions, requests: new Map() };
  expect(summarizeCoordinatorTrust(set, [...resolutions.keys()])).toEqual({
    requested: 0,
    repositoryInfrastructure: 1,
    previouslyRequested: 1,
    operational: 0,
    network: 0,
    noKnownContext: 1,
  });
  // No tally is given while the set is loading, even though a resolution for "a" is already in it.
  expect(summarizeCoordinatorTrust({ ...set, phase: "loading" }, ["a"])).toBeUndefined();
});

it("lists each repository that a coordinator would serve once, and none that it serves for another maintainer", () => {
  const coordinate = (letter: string, id: string) => `30617:${letter.repeat(64)}:${id}` as const;
  const repository = (id: string, owner: string, ...maintainers: string[]) => ({
    selectedCoordinate: coordinate(owner, id),
    confirmedMaintainerCoordinates: maintainers.map((letter) => coordinate(letter, id)),
  });
  // "docs" appears twice under different selected copies, but the maintainers' copies show it to
  // be one repository, listed under the address that the coordinator named. "site" drops out
  // because the coordinator acts for a's copy, although b is targeted too. "tool" is reached only
  // through the pubkey b, so b's copy is returned and not the selected one.
  const ready = readyCoordinates(
    { repositoryCoordinates: [coordinate("a", "docs")], repositoryPubkeys: ["b".repeat(64)] },
    [{ repositoryCoordinates: [coordinate("a", "site")] }],
    [
      repository("docs", "a", "a", "b"),
      repository("docs", "c", "a", "b"), // as a moderator sees it
      repository("site", "b", "a", "b"),
      repository("tool", "a", "a", "b"),
    ],
  );
  expect(ready).toEqual([coordinate("a", "docs"), coordinate("b", "tool")]);
});
