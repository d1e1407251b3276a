import type { NostrEvent } from "applesauce-core/helpers/event";
import { expect, it } from "vitest";
import { buildCiRuns } from "@/events/ci/ci-run-groups";
import { sampleEvent } from "@/events/sample-event";
import { seededRandom } from "@/lib/seeded-random";
import { findRepositoryCoordinators } from "../coordinators/coordinator-state";
import { buildCoordinatorRelationships, coordinatorRelationshipEvidence } from "./coordinator-relationships";
import { findMaintainerRequests, requestsNamedByRuns } from "./maintainer-requests";
import { findNetworkEvidence } from "./network-evidence";
import { repositoryDomainEvidence } from "./repository-domains";
import { resolveJobTrust, resolveRunTrust } from "./run-trust";
import { settleCiTrustResolution } from "./trust-classification";

const [maintainer, loom, mallory, accomplice] = ["a", "b", "e", "f"].map((digit) => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
];
const tools = `30617:${maintainer}:tools` as const;
const repo = { confirmedMaintainers: [maintainer], confirmedMaintainerCoordinates: [tools] };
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

it("lets nobody gain trust by what they sign themselves", () => {
  const random = seededRandom(19);
  const oneOf = <Value>(values: readonly Value[]): Value => {
    const value = values[Math.floor(random() * values.length)];
    if (value === undefined) throw new Error("no values");
    return value;
  };
  const someOf = <Value>(values: readonly Value[]) => values.filter(() => random() < 0.4);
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

  for (let attempt = 0; attempt < 5_000; attempt++) {
    const forged = Array.from({ length: 3 }, forge);
    const events = [...genuine, ...forged];
    const named = () => [
      "q",
      random() < 0.1 ? "0".repeat(64) : oneOf(events).id,
      "wss://relay.example",
      oneOf([maintainer, maintainer, mallory, ""]),
      oneOf(["manual-trigger", "service-request"]),
    ];
    const job = sampleEvent({ kind: 9841, pubkey: oneOf([mallory, accomplice]), tags: [["a", tools]] });
    const signer = oneOf([mallory, mallory, loom]);
    const outcome = sampleEvent({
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
          ["c", "abc"],
        ]),
      ],
    });
    const runs = buildCiRuns([outcome], [outcome], [job]);

    const requests = findMaintainerRequests(
      requestsNamedByRuns(runs, repo.confirmedMaintainers),
      repo,
      (id) => events.find((event) => event.id === id),
    );
    const repository = { coordinates: [tools], selectedCoordinate: tools, maintainers: [maintainer] };
    const state = findRepositoryCoordinators(events, repository, NOW);
    const relationships = buildCoordinatorRelationships({
      runs,
      repo,
      requests,
      serviceControls: state.serviceControls,
      currentlyRequested: state.currentlyRequestedCoordinatorPubkeys,
      previouslyRequested: state.previouslyRequestedCoordinatorPubkeys,
    });
    const domain = {
      nip05: "_@git.example",
      localPart: "_",
      domain: "git.example",
      verified: false,
      failed: false,
    };
    const signers = [mallory, accomplice, loom];
    const network = findNetworkEvidence([...events, outcome, job], signers, [repo], new Set([maintainer]));
    const evidenceOf = (pubkey: string) => [
      ...coordinatorRelationshipEvidence(relationships.get(pubkey)),
      ...repositoryDomainEvidence([domain], ["git.example"]),
      ...(pubkey === loom ? [] : (network.get(pubkey) ?? [])),
    ];
    const set = {
      phase: "settled",
      coverage: "complete",
      resolutions: new Map(
        signers.map((pubkey) => [pubkey, settleCiTrustResolution(evidenceOf(pubkey), "complete")]),
      ),
      requests,
    } as const;
    const verdicts = runs.flatMap((run) => [
      resolveRunTrust(set, run, repo, state.serviceControls),
      ...(signer === loom ? [] : run.jobs.map((result) => resolveJobTrust(set, run, result))),
    ]);
    expect(verdicts.length).toBeGreaterThan(signer === loom ? 0 : 1);
    for (const verdict of verdicts)
      if (verdict.phase !== "settled" || verdict.classification !== "no-known-context")
        expect.fail(`attempt ${attempt}: ${JSON.stringify([verdict, outcome, ...forged])}`);
  }
});
