/*
 * Follows signed requests and results through to the evidence shown for a coordinator, and checks
 * separately how domains are matched and counted. The first test changes one source at a time, so
 * that each difference in the evidence has one cause.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { expect, it } from "vitest";
import { buildCiRuns } from "@/events/ci/ci-run-groups";
import { sampleEvent } from "@/events/sample-event";
import { buildCoordinatorRelationships, coordinatorRelationshipEvidence } from "./coordinator-relationships";
import { matchRepositoryDomain, repositoryDomainEvidence } from "./repository-domains";
import { requestsBehindRuns } from "./runs-trust";

it("remembers what maintainers had a coordinator do", () => {
  const [maintainer, coordinator] = ["a".repeat(64), "c".repeat(64)];
  const tools = `30617:${maintainer}:tools` as const;
  const about = ["a", tools];
  const trigger = sampleEvent({ kind: 9840, pubkey: maintainer, tags: [about, ["p", coordinator]] });
  // How a result points to its request: the id, an empty relay hint, the author and the role. Both
  // results name the same trigger, hence the 2 runs below.
  const named = ["q", trigger.id, "", maintainer, "manual-trigger"];
  const results = [1, 2].map(() => sampleEvent({ kind: 9842, pubkey: coordinator, tags: [about, named] }));
  const repo = { confirmedMaintainers: [maintainer], confirmedMaintainerCoordinates: [tools] };
  // Called without events, it stands for results that name a request which nobody has found.
  const requestBehind = (...found: NostrEvent[]) =>
    requestsBehindRuns(repo, {
      requests: new Map(found.map((each) => [each.id, each])),
      serviceControls: [],
    });
  const sources = {
    runs: buildCiRuns(results, [], []),
    requestBehind: requestBehind(trigger),
    serviceControls: [],
    currentlyRequested: [],
    previouslyRequested: [],
  };
  const earlier = buildCoordinatorRelationships(sources).get(coordinator);
  expect(coordinatorRelationshipEvidence(earlier)).toMatchObject([
    {
      classification: "operationally-associated",
      authors: [maintainer],
      detail:
        "A confirmed repository maintainer manually requested 2 runs from this coordinator. This does not establish a standing service request.",
    },
  ]);
  // The runs are the same as before, but a current request outranks what they say of the past.
  const current = buildCoordinatorRelationships({ ...sources, currentlyRequested: [coordinator] });
  expect(coordinatorRelationshipEvidence(current.get(coordinator))).toMatchObject([
    { classification: "maintainer-directed", scope: "current" },
  ]);
  // The results still claim a trigger, but a claim without the maintainer's event earns no
  // evidence.
  const unproven = buildCoordinatorRelationships({ ...sources, requestBehind: requestBehind() });
  expect(coordinatorRelationshipEvidence(unproven.get(coordinator))).toEqual([]);
});

// Letter case, the default port and a closing dot make no difference. The relation runs one way:
// example is matched by the listed git.example, while somebody.git.example is not. Parts must
// match whole, so digit.example is no relative of git.example.
it.each([
  ["git.example", ["GIT.example.:443"], "exact"],
  ["somebody.git.example", ["git.example"], undefined],
  ["example", ["other", "git.example"], "subdomain"],
  ["digit.example", ["git.example"], undefined],
  ["git.example", [""], undefined],
  ["113.77", ["203.0.113.77"], undefined], // browsers read it as 113.0.0.77
])("compares %s with %j", (domain, listed, expected) => {
  expect(matchRepositoryDomain(domain, listed).relationship).toBe(expected);
});

it("counts a domain once, and only when it is proven to be the signer's", () => {
  const own = {
    nip05: "_@git.example",
    localPart: "_",
    domain: "git.example",
    verified: true,
    failed: false,
  };
  // The repeated name must not give a second entry. The other two drop out, one for being
  // unverified and one because its local part isn't the underscore that stands for the domain
  // itself.
  const others = [own, { ...own, domain: "example", verified: false }, { ...own, localPart: "somebody" }];
  expect(repositoryDomainEvidence([own, ...others], ["git.example"]).map(({ detail }) => detail)).toEqual([
    "git.example resolves to this signer and is a GRASP domain listed by the resolved repository graph.",
  ]);
});
