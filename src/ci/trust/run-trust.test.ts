/*
 * Builds sample events, groups them into runs and checks how much trust a run or job gets from
 * maintainers' requests and from what is known of its signer. A run's tags name a request,
 * requestBehind finds out whether that request or a standing one holds, and resolveRunTrust weighs
 * the answer together with the coordinator's evidence. The fixtures at the top share one
 * repository, one maintainer and one coordinator, so a case differs from its neighbours by a tag,
 * a date or a signer. Dates are small counts of seconds: what matters is how far they lie from the
 * start that a run reports.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { describe, expect, it } from "vitest";
import { buildCiRuns, type CiRunGroup } from "@/events/ci/ci-run-groups";
import { readServiceControls } from "@/events/ci/coordinator-records";
import { repoCoordinate } from "@/events/coordinates";
import { sampleEvent } from "@/events/sample-event";
import { buildCoordinatorRelationships, coordinatorRelationshipEvidence } from "./coordinator-relationships";
import { findMaintainerRequests, requestsNamedByRuns } from "./maintainer-requests";
import { maintainerRequestBehind } from "./run-request";
import { resolveJobTrust, resolveRunTrust } from "./run-trust";
import {
  type CiTrustClassification,
  type CiTrustEvidence,
  type CiTrustResolutionSet,
  ciTrustResolutionLabel,
  ciTrustResolutionTone,
  combineCiTrustResolutions,
  settleCiTrustResolution,
} from "./trust-classification";

const [maintainer, coordinator, provider, stranger] = ["a", "c", "d", "e"].map((digit) =>
  digit.repeat(64),
) as [string, string, string, string];
/**
 * Just "tools" is listed as a coordinate, so a second repository of the same maintainer counts as
 * somebody else's in the cases below.
 */
const repo = {
  confirmedMaintainers: [maintainer],
  confirmedMaintainerCoordinates: [repoCoordinate(maintainer, "tools")],
};
const tools = ["a", `30617:${maintainer}:tools`];
/**
 * The "p" tag has to name the coordinator: namedRequest drops a request that doesn't list the
 * run's signer there.
 */
const byMaintainer = (kind: number, created_at: number, ...tags: string[][]) =>
  sampleEvent({ kind, created_at, pubkey: maintainer, tags: [tools, ["p", coordinator], ...tags] });
const ask = (at: number) => byMaintainer(9843, at);
const stop = (at: number) => byMaintainer(9844, at);
const trigger = (...tags: string[][]) => byMaintainer(9840, 50, ...tags);

/**
 * The key can differ from the event's own signer, so that a run can claim a maintainer's name for
 * what a stranger signed.
 */
const names = (event: NostrEvent, purpose: string, pubkey = event.pubkey) => [
  "q",
  event.id,
  "",
  pubkey,
  purpose,
];
const manual = (event: NostrEvent) => names(event, "manual-trigger");
const service = (event: NostrEvent) => names(event, "service-request");

const runWith = (...tags: string[][]) => runFor(tools, ...tags);

/**
 * The commit "abc" is on every run built here, and a manual trigger has to repeat it in its own
 * "c" tag to count for the run.
 */
function runFor(repository: string[], ...tags: string[][]): CiRunGroup {
  const result = sampleEvent({
    kind: 9842,
    pubkey: coordinator,
    tags: [repository, ["c", "abc"], ["conclusion", "success"], ...tags],
  });
  const [run] = buildCiRuns([result], [], []);
  if (!run) throw new Error("no run");
  return run;
}

/**
 * Knows the coordinator alone. Any other key gets a settled resolution without evidence, and not a
 * loading one, because the set is settled.
 */
function trustSet(evidence: readonly CiTrustEvidence[]): CiTrustResolutionSet {
  const resolutions = new Map([[coordinator, settleCiTrustResolution(evidence, "complete")]]);
  return { phase: "settled", coverage: "complete", resolutions };
}

/** What speaks for the run, where these events are found and maintainers asked that of coordinators. */
function requestBehind(run: CiRunGroup, events: readonly NostrEvent[], controls: readonly NostrEvent[] = []) {
  // An event missing from the given ones is a request that wasn't found: the run still names it,
  // but nothing speaks for it.
  const named = requestsNamedByRuns([run], repo.confirmedMaintainers);
  const requests = findMaintainerRequests(named, repo, (id) => events.find((event) => event.id === id));
  return maintainerRequestBehind(run, repo, { requests, serviceControls: readServiceControls(controls) });
}

/**
 * The scope must not be "run", or resolveServiceTrust would filter the evidence out before a case
 * could test it.
 */
const evidence = (classification: CiTrustClassification, kind: CiTrustEvidence["kind"]): CiTrustEvidence => ({
  kind,
  classification,
  summary: kind,
  detail: "",
  scope: "current",
});
/**
 * resolveRunTrust leaves out this kind when it comes from the coordinator's evidence. A run that
 * ends up maintainer-directed therefore owes it to its own request, not to this.
 */
const standing = evidence("maintainer-directed", "maintainer-request");
const domain = evidence("operationally-associated", "repository-domain");

/**
 * Without a start, a run that names no request can't be placed in time and isn't covered.
 */
const began = ["started_at", "10000"];
/**
 * The spread keeps id, signer and kind, so a run can name this event and have it found; the
 * repository is all that is wrong with it.
 */
const foreign = {
  ...ask(50),
  tags: [
    ["a", `30617:${maintainer}:other`],
    ["p", coordinator],
  ],
};

describe("a run counts as asked for", () => {
  // With a start at 10000, a request at 10800 still counts and one at 11000 doesn't: clocks may
  // differ by 800 seconds, but not by 1000. The same leeway works for a stop: one at 9200 is too
  // close to the start to be heeded, while one at 60 is long in force.
  it.each<[string, string[][], NostrEvent[], CiTrustClassification]>([
    ["nobody asked", [began], [], "no-known-context"],
    ["by hand", [manual(trigger())], [], "no-known-context"],
    ["under a standing request", [began], [ask(50)], "maintainer-directed"],
    ["before the request", [began], [ask(11_000)], "no-known-context"],
    ["right after the request, by a clock that is behind", [began], [ask(10_800)], "maintainer-directed"],
    ["after the stop", [began], [ask(50), stop(60)], "no-known-context"],
    [
      "right before the stop, by a clock that is ahead",
      [began],
      [ask(50), stop(9_200)],
      "maintainer-directed",
    ],
    ["at an unknown time", [], [ask(50)], "no-known-context"],
  ])("%s", (_, tags, controls, expected) => {
    const run = runWith(...tags);
    const trust = resolveRunTrust(trustSet([standing]), run, repo, requestBehind(run, [], controls));
    expect(trust).toMatchObject({ phase: "settled", classification: expected });
  });

  // Measured against a run of "ci.yml" at commit "abc", the first trigger fits, the second lacks
  // the commit and the third has another. The fourth fits too, although it names a pull request:
  // asksForRun compares that just where the run itself names one.
  const [byHand, forNoCommit, forOther, forPr, request] = [
    trigger(["c", "abc"], ["w", "ci.yml"]),
    trigger(["w", "ci.yml"]),
    trigger(["c", "def"], ["w", "ci.yml"]),
    trigger(["c", "abc"], ["w", "ci.yml"], ["E", "1".repeat(64)]),
    ask(50),
  ];
  const workflow = ["w", "ci.yml"];
  // Dated 10000 seconds after the start, so the order can't have led to the run, though workflow
  // and commit match.
  const later = { ...byHand, created_at: 20_000 };
  const nextDay = ask(86_400);
  // The run's reference will give the maintainer's key while the event has the stranger's;
  // namedRequest wants both to be equal.
  const forged = { ...byHand, pubkey: stranger };
  const forSomebodyElse = { ...ask(50), tags: [tools, ["p", provider]] };
  // Where a run gives no start but names a request that is found, the run's own date stands in for
  // it. A start at 20 under a request from 50 passes as well, since 30 seconds are within the
  // leeway.
  it.each<[string, string[][], NostrEvent[], string | undefined]>([
    ["by hand", [workflow, manual(byHand)], [byHand], "Requested by a maintainer"],
    ["by hand for no commit", [workflow, manual(forNoCommit)], [forNoCommit], undefined],
    ["by hand for another commit", [workflow, manual(forOther)], [forOther], undefined],
    ["by hand for a pull request", [workflow, manual(forPr)], [forPr], "Requested by a maintainer"],
    ["by hand, but for no pull request", [workflow, ["E", "1"], manual(byHand)], [byHand], undefined],
    ["by hand, but for no release", [workflow, ["r", "refs/tags/v2"], manual(byHand)], [byHand], undefined],
    ["by hand for another workflow", [["w", "release.yml"], manual(byHand)], [byHand], undefined],
    ["by hand, but only later", [workflow, began, manual(later)], [later], undefined],
    ["by a request of another kind", [manual(request)], [request], undefined],
    [
      "by somebody in a maintainer's name",
      [workflow, names(forged, "manual-trigger", maintainer)],
      [forged],
      undefined,
    ],
    ["in another repository", [service(foreign)], [foreign], undefined],
    ["of another coordinator", [service(forSomebodyElse)], [forSomebodyElse], undefined],
    ["under a request it names", [service(request)], [request], "Covered by a maintainer request"],
    ["under a request not found", [service(request)], [], undefined],
    ["under a request from later on", [began, service(nextDay)], [nextDay], undefined],
    [
      "under a request by a clock that is ahead",
      [["started_at", "20"], service(request)],
      [request],
      "Covered by a maintainer request",
    ],
  ])("%s", (_, tags, events, expected) => {
    const run = runWith(...tags);
    const trust = resolveRunTrust(trustSet([domain]), run, repo, requestBehind(run, events));
    // Directions are put before all other evidence, so the first summary tells whether a request
    // was accepted. Otherwise the domain evidence comes first, even where it has lost its weight.
    const [first] = trust.phase === "settled" ? trust.evidence : [];
    expect(first?.summary).toBe(expected ?? "repository-domain");
  });

  const strangers = ["a", `30617:${stranger}:tools`];
  // The first tag of a row becomes the run's repository. A run for two repositories is covered
  // when it names the request itself; a standing request alone doesn't tell which of the two it
  // ran for.
  it.each<[string, string[][], string]>([
    ["another repository", [strangers, workflow, manual(byHand)], "No known context"],
    ["either of two, and doesn't say which", [strangers, tools], "No known context"],
    ["either of a maintainer's own two", [tools, ["a", `30617:${maintainer}:other`]], "No known context"],
    ["one of two, and names its request", [strangers, tools, service(request)], "Maintainer-directed"],
  ])("where the same coordinator ran it for %s", (_, [repository = [], ...tags], expected) => {
    const run = runFor(repository, began, ...tags);
    const behind = requestBehind(run, [byHand, request], [request]);
    const trust = resolveRunTrust(trustSet([standing, domain]), run, repo, behind);
    expect(ciTrustResolutionLabel(trust)).toBe(expected);
  });

  it("not because a maintainer had another run repeated", () => {
    const repeated = runWith(workflow, manual(byHand));
    const relationships = buildCoordinatorRelationships({
      runs: [repeated],
      requestBehind: (run) => requestBehind(run, [byHand]),
      serviceControls: [],
      currentlyRequested: [],
      previouslyRequested: [],
    });
    const evidence = coordinatorRelationshipEvidence(relationships.get(coordinator));
    const other = resolveRunTrust(trustSet(evidence), runWith(began), repo, undefined);
    // The manual request does leave evidence on the coordinator. Without this check, the next line
    // could pass merely because there was none.
    expect(evidence).toHaveLength(1);
    expect(ciTrustResolutionLabel(other)).toBe("No known context");
  });

  // The rows cover a start without a named request, both together, and a named request without a
  // start, where the run's date is used. Each row has an extra pair of brackets because it.each
  // spreads a row into arguments.
  it.each([[[began]], [[began, service(request)]], [[service(request)]]])(
    "not under a request that was taken back before, with %j",
    (tags) => {
      const run = runWith(...tags);
      // The stop at 60 is newer than the request at 50. Naming the request doesn't help the run,
      // as the named one is weighed along with the stop.
      const controls = [request, stop(60)];
      const relationships = buildCoordinatorRelationships({
        runs: [run],
        requestBehind: () => requestBehind(run, [request], controls),
        serviceControls: readServiceControls(controls),
        currentlyRequested: [],
        previouslyRequested: [coordinator],
      });
      const earlier = coordinatorRelationshipEvidence(relationships.get(coordinator));
      const trust = resolveRunTrust(trustSet(earlier), run, repo, requestBehind(run, [request], controls));
      expect(ciTrustResolutionLabel(trust)).toBe("No known context");
      // The earlier direction stays readable, with its classification lowered by withoutWeight.
      expect(trust).toMatchObject({ evidence: [{ summary: "Earlier maintainer direction" }] });
    },
  );
});

it("lets a coordinator vouch for the jobs it accepted, never as a maintainer would", () => {
  const job = sampleEvent({ kind: 9841, pubkey: provider, tags: [["job", "test"]] });
  // The "q" tag ties the provider's job to the coordinator's result; the two signers must differ
  // for one to vouch for the other.
  const result = sampleEvent({ kind: 9842, pubkey: coordinator, tags: [tools, ["q", job.id]] });
  const [run] = buildCiRuns([result], [], [job]);
  const [accepted] = run?.jobs ?? [];
  if (!run || !accepted) throw new Error("no job");
  const trustWith = (coordinatorEvidence: CiTrustEvidence[]) =>
    ciTrustResolutionLabel(resolveJobTrust(trustSet(coordinatorEvidence), run, accepted, repo, undefined));
  // The provider has no evidence of its own, so the label comes from the delegation, which is
  // capped one step below the coordinator's maintainer-directed.
  expect(trustWith([standing])).toBe("Operationally associated");
  expect(trustWith([evidence("seen-in-your-network", "network-activity")])).toBe("Seen in your network");
  expect(trustWith([])).toBe("No known context");
  // Without a workflow result the coordinator hasn't accepted anything, so even its strongest
  // standing passes nothing on to the job.
  const { workflowResult, ...unfinished } = run;
  expect(resolveJobTrust(trustSet([standing]), unfinished, accepted, repo, undefined)).toMatchObject({
    evidence: [],
  });
});

it("trusts the jobs of a run no more than the run where it may be for another repository, unless a maintainer asked", () => {
  // Coordinator and job share a signer, so no delegation is added and the domain evidence alone
  // sets the label.
  const job = sampleEvent({ kind: 9841, pubkey: coordinator, tags: [["job", "test"]] });
  const tags = [tools, ["a", `30617:${stranger}:tools`], ["q", job.id]];
  const [run] = buildCiRuns([sampleEvent({ kind: 9842, pubkey: coordinator, tags })], [], [job]);
  const [own] = run?.jobs ?? [];
  if (!run || !own) throw new Error("no job");
  const trust = (request?: { source: "service" }) =>
    ciTrustResolutionLabel(resolveJobTrust(trustSet([domain]), run, own, repo, request));
  expect(trust()).toBe("No known context");
  // The request doesn't raise the job to maintainer-directed; it just keeps the signer's own
  // evidence from losing its weight.
  expect(trust({ source: "service" })).toBe("Operationally associated");
});

it("takes the weakest of several signers, and no missing answer for a verdict", () => {
  const strong = settleCiTrustResolution([standing], "complete");
  const unknown = settleCiTrustResolution([], "complete");
  const unclear = settleCiTrustResolution([], "partial");
  expect(combineCiTrustResolutions([strong, unknown])).toEqual(unknown);
  expect(combineCiTrustResolutions([])).toEqual(unknown);
  // The strong one can't decide yet, because the signer still loading may turn out weaker.
  expect(combineCiTrustResolutions([strong, { phase: "loading" }])).toEqual({ phase: "loading" });
  // Nothing ranks below no known context, so the answer needn't wait for the rest. Its coverage is
  // kept as it is, partial or complete.
  for (const stranger of [unknown, unclear])
    expect(combineCiTrustResolutions([{ phase: "loading" }, stranger])).toEqual(stranger);
  // The last two share a classification and differ in coverage alone: a partial lookup is shown as
  // unclear, not as danger.
  const shown = [strong, unknown, unclear].map((trust) => [
    ciTrustResolutionLabel(trust),
    ciTrustResolutionTone(trust),
  ]);
  expect(shown).toEqual([
    ["Maintainer-directed", undefined],
    ["No known context", "danger"],
    ["Context incomplete", "unclear"],
  ]);
});
