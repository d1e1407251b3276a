/*
 * Throws ten thousand random sets of forged events at the whole trust computation and checks that
 * strangers gain nothing by them. Each attempt mixes the maintainer's real events with forgeries,
 * builds runs from claims that cite any of them, and derives requests, relationships, domain and
 * network evidence just as far as a verdict needs. A separate, simpler rule in the test says which
 * runs a maintainer did ask for; those must be maintainer-directed, and the rest must not. The
 * random source is seeded, so a failing attempt comes back at the same number.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { expect, it, vi } from "vitest";
import { buildCiRuns, outcomeOf } from "@/events/ci/ci-run-groups";
import { sampleEvent } from "@/events/sample-event";
import { seededRandom } from "@/lib/seeded-random";
import { findRepositoryCoordinators } from "../coordinators/coordinator-state";
import { buildCoordinatorRelationships, coordinatorRelationshipEvidence } from "./coordinator-relationships";
import { findMaintainerRequests, requestsNamedByRuns } from "./maintainer-requests";
import { findNetworkEvidence } from "./network-evidence";
import { repositoryDomainEvidence } from "./repository-domains";
import { resolveJobTrust, resolveRunTrust, resolveServiceTrust } from "./run-trust";
import { requestsBehindRuns } from "./runs-trust";
import { type CiTrustResolution, settleCiTrustResolution } from "./trust-classification";

vi.setConfig({ testTimeout: 60_000 }); // ten thousand attempts, on a machine that may be busy

/**
 * The cast tells the compiler that there are exactly four, which mapping over an array loses.
 */
const [maintainer, loom, mallory, accomplice] = ["a", "b", "e", "f"].map((digit) => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
];
const tools = `30617:${maintainer}:tools` as const;
const repo = { confirmedMaintainers: [maintainer], confirmedMaintainerCoordinates: [tools] };
/**
 * In seconds, as event times are; the mocked clock below takes milliseconds.
 */
const NOW = 2_000;

/** What the maintainer really signed: for another coordinator, another repository, or in no valid form. */
const genuine = [
  [9843, tools, loom],
  [9840, tools, loom],
  [9843, `30617:${maintainer}:other`, mallory],
  [9840, `30617:${maintainer}:other`, mallory],
  [9844, tools, mallory],
  [9843, tools, mallory, "expiration", "1500"],
].map(([kind, repository, coordinator, ...more]) =>
  sampleEvent({
    kind: Number(kind),
    pubkey: maintainer,
    created_at: 1_000,
    tags: [["a", `${repository}`], ["p", `${coordinator}`], ...(more.length > 0 ? [more.map(String)] : [])],
  }),
);

/** The maintainer had runs of the stranger's repeated, as their results said to. */
const retries = [
  [1_000, ["w", "ci.yml"], ["c", "abc"]],
  [1_000, ["w", "audit.yml"]],
  [1_000, ["c", "abc"], ["c", "def"], ["E", "1"], ["r", "refs/heads/main"]],
  [3_000, ["w", "audit.yml"], ["c", "def"]],
].map(([created_at, ...tags]) =>
  sampleEvent({
    kind: 9840,
    pubkey: maintainer,
    created_at: Number(created_at),
    tags: [["a", tools], ["p", mallory], ...(tags as string[][])],
  }),
);

/** Names at the repository's git service, which gives them to anybody. */
const GIVEN_NAMES = [
  ["mallory", "git.example"],
  ["_", "mallory.git.example"],
] as const;

/**
 * An unsettled verdict gives its phase, which is in none of the expected lists and so fails the
 * test.
 */
const settledClass = (trust: CiTrustResolution) =>
  trust.phase === "settled" ? trust.classification : trust.phase;

/**
 * Reads the first tag of that name. A retry that lists both abc and def as c therefore counts as
 * one for abc.
 */
const says = ({ tags }: NostrEvent, name: string) => tags.find((tag) => tag[0] === name)?.[1];

/** Whether the run is one that the maintainer asked for, and says nothing else of itself. */
function isAskedFor(run: NostrEvent): boolean {
  // The first tag with the manual role decides. Without one the id is undefined, no retry is found
  // and the answer is false.
  const [, id, , author] = run.tags.find((tag) => tag[4] === "manual-trigger") ?? [];
  const retry = retries.find((event) => event.id === id);
  if (!retry || author !== maintainer || run.pubkey !== mallory) return false;
  // A request may be dated up to 900 seconds after the run began. The retry from 3,000 thus fits a
  // run that began at 2,100 or later; a run that gives no time counts as begun at 2,000, and 2,900
  // is too early for it. Below, w and c must agree even in being absent, while E and r may be left
  // out by the run but not contradict the retry.
  const began = Number(says(run, "started_at") ?? says(run, "queued_at") ?? NOW);
  return (
    retry.created_at <= began + 900 &&
    ["w", "c"].every((name) => says(run, name) === says(retry, name)) &&
    ["E", "r"].every((name) => [undefined, says(retry, name)].includes(says(run, name)))
  );
}

it("lets nobody gain trust by what they sign themselves, but for the runs that a maintainer had repeated", () => {
  vi.setSystemTime(NOW * 1000);
  // An added or moved draw shifts all that follow it, so attempt numbers from before such a change
  // no longer mean the same.
  const random = seededRandom(19);
  const oneOf = <Value>(values: readonly Value[]): Value => {
    const value = values[Math.floor(random() * values.length)];
    if (value === undefined) throw new Error("no values");
    return value;
  };
  // Keeps each value with a chance of 0.4, so tags are missing in many combinations.
  const someOf = <Value>(values: readonly Value[]) => values.filter(() => random() < 0.4);
  // From 900 to 2,399, which puts forged times and expirations on both sides of NOW.
  const time = () => 900 + Math.floor(random() * 1_500);

  /** Asks for CI, offers it or claims to do it, in the name of whoever signs it. */
  const forge = (): NostrEvent =>
    sampleEvent({
      kind: oneOf([9840, 9843, 9844, 19843, 19844, 39844]),
      pubkey: oneOf([mallory, accomplice]),
      created_at: time(),
      tags: [
        ["a", tools],
        ["p", mallory],
        ...someOf([
          ["d", tools],
          ["s", "acting"],
          ["M", "open"],
          ["X", "automatic"],
          ["W", "linux"],
          ["R", "linux:x64"],
          ["expiration", `${time()}`],
        ]),
      ],
    });

  let asked = 0;
  for (let attempt = 0; attempt < 10_000; attempt++) {
    const forged = Array.from({ length: 3 }, forge);
    // Every second attempt contains the maintainer's retries; the others must yield no directed
    // run at all.
    const isRetried = attempt % 2 === 1;
    const events = [...genuine, ...(isRetried ? retries : []), ...forged];
    // Drawn anew for each tag. About a tenth of the ids belong to no event, and the author and
    // role are picked without regard to the event named, so many references contradict what they
    // point to.
    const named = () => [
      "q",
      random() < 0.1 ? "0".repeat(64) : oneOf(events).id,
      "wss://relay.example",
      oneOf([maintainer, maintainer, mallory, ""]),
      oneOf(["manual-trigger", "service-request"]),
    ];
    // Signed by a stranger and cited by each claim, so that a run's jobs can be judged apart from
    // the run itself.
    const job = sampleEvent({ kind: 9841, pubkey: oneOf([mallory, accomplice]), tags: [["a", tools]] });
    const signer = oneOf([mallory, mallory, loom]);
    const claim = () =>
      sampleEvent({
        kind: oneOf([9842, 39842]),
        pubkey: signer,
        tags: [
          ["a", signer === loom ? `30617:${mallory}:tools` : tools], // anybody may have loom run anything for them
          ["conclusion", "success"],
          ["status", "in_progress"],
          ["q", job.id],
          named(),
          named(),
          ...someOf([
            ["started_at", `${time()}`],
            ["queued_at", `${time()}`],
            ["w", oneOf(["ci.yml", "audit.yml"])],
            ["c", oneOf(["abc", "def"])],
            ["E", oneOf(["1", "2"])],
            ["r", oneOf(["refs/heads/main", "refs/tags/v2"])],
          ]),
        ],
      });
    // Two claims by one signer with their own random tags, so they may support or contradict each
    // other.
    const claims = [claim(), claim()];
    const runs = buildCiRuns(claims, claims, [job]);

    // Looks up just the events of this attempt; an invented id finds nothing.
    const requests = findMaintainerRequests(
      requestsNamedByRuns(runs, repo.confirmedMaintainers),
      repo,
      (id) => events.find((event) => event.id === id),
    );
    const repository = { coordinates: [tools], selectedCoordinate: tools, maintainers: [maintainer] };
    const state = findRepositoryCoordinators(events, repository, NOW);
    const { serviceControls } = state;
    const requestBehind = requestsBehindRuns(repo, { requests, serviceControls });
    const relationships = buildCoordinatorRelationships({
      runs,
      requestBehind,
      serviceControls,
      currentlyRequested: state.currentlyRequestedCoordinatorPubkeys,
      previouslyRequested: state.previouslyRequestedCoordinatorPubkeys,
    });
    // All are marked as verified, since the names do resolve. They must still prove nothing: one
    // has a local part of its own, and the other is a domain beneath the listed one.
    const names = GIVEN_NAMES.map(([localPart, domain]) => ({
      nip05: `${localPart}@${domain}`,
      localPart,
      domain,
      verified: true,
      failed: false,
    }));
    const signers = [mallory, accomplice, loom];
    const network = findNetworkEvidence([...events, ...claims, job], signers, [repo], new Set([maintainer]));
    // The network evidence of loom is left out, because the maintainer's genuine requests do name
    // it.
    const evidenceOf = (pubkey: string) => [
      ...coordinatorRelationshipEvidence(relationships.get(pubkey)),
      ...repositoryDomainEvidence(names, ["git.example"]),
      ...(pubkey === loom ? [] : (network.get(pubkey) ?? [])),
    ];
    // Complete coverage for each signer, so no verdict can be put down to queries that failed.
    const set = {
      phase: "settled",
      coverage: "complete",
      resolutions: new Map(
        signers.map((pubkey) => [pubkey, settleCiTrustResolution(evidenceOf(pubkey), "complete")]),
      ),
    } as const;
    // Whoever follows the maintainer is told that there was something between the two, and still warned.
    const others = isRetried ? ["no-known-context", "seen-in-your-network"] : ["no-known-context"];
    // A service as a whole stays undirected even when the maintainer had single runs of it
    // repeated.
    for (const service of [mallory, accomplice])
      expect(others).toContain(settledClass(resolveServiceTrust(set, service)));
    for (const run of runs) {
      const request = requestBehind(run);
      const verdict = resolveRunTrust(set, run, repo, request);
      // The run's own verdict comes first and those of its jobs follow; the loop below relies on
      // that position.
      const verdicts = [verdict, ...run.jobs.map((job) => resolveJobTrust(set, run, job, repo, request))];
      // The event with the run's outcome is the one whose tags are held against the retries. A run
      // without it counts as not asked for.
      const event = outcomeOf(run)?.event;
      const isAsked = isRetried && event !== undefined && isAskedFor(event);
      if (isAsked) asked++;
      for (const [position, each] of verdicts.entries()) {
        // For loom just the verdict on the run itself is checked.
        if (signer === loom && position > 0) continue;
        // Being asked for lifts the run alone: its jobs are signed by strangers and must stay at
        // the lower classes.
        const expected = isAsked && position === 0 ? ["maintainer-directed"] : others;
        if (!expected.includes(settledClass(each)))
          expect.fail(`attempt ${attempt}: ${JSON.stringify([each, event, ...forged])}`);
      }
    }
  }
  // Guards against a test that passes because the random claims hardly ever matched a retry, which
  // would leave the directed case untried.
  expect(asked).toBeGreaterThan(20);
});
