/*
 * Checks what the viewer learns about a CI service from the people around them, through two
 * readers: one for evidence from the network, one for how a coordinator stands to the viewer and
 * their circle. Both work on the same two small repositories and on events signed by the viewer,
 * by people they follow, by a stranger or by the service itself. The middle test gives both
 * readers the same events, so that they can't disagree on when activity counts.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { expect, it } from "vitest";
import { readRepositoryStatuses } from "@/events/ci/coordinator-records";
import { repoCoordinate } from "@/events/coordinates";
import { sampleEvent } from "@/events/sample-event";
import { findNetworkEvidence } from "./network-evidence";
import { settleCiTrustResolution } from "./trust-classification";
import { findViewerCoordinatorFacts, viewerCoordinatorEvidence } from "./viewer-coordinator-context";

const [me, ada, bob, stranger, loom] = ["1", "a", "b", "c", "d"].map((digit) => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
  string,
];
const repository = (name: string, maintainers: string[], domains: string[] = []) => ({
  componentId: name,
  confirmedMaintainers: maintainers,
  confirmedMaintainerCoordinates: maintainers.map((maintainer) => repoCoordinate(maintainer, name)),
  graspServerDomains: domains,
});
/**
 * The stranger maintains this one too but isn't followed, so their requests and their share in it
 * add nobody to the counts.
 */
const tools = repository("tools", [ada, stranger]);
/**
 * Written with capitals and a port on purpose: it has to match "git.example" further down.
 */
const garden = repository("garden", [me, bob], ["Git.Example:443"]);
const about = (who: string, name: string) => [
  ["a", `30617:${who}:${name}`],
  ["p", loom],
];
const signed = (pubkey: string, kind: number, tags: string[][], created_at = 10) =>
  sampleEvent({ kind, pubkey, tags, created_at });

// Each row holds a single event. The second names the stranger's coordinate, yet ada's request
// counts, because both maintain the same repository.
it.each<[string, NostrEvent, string[]]>([
  [
    "a request of somebody followed",
    signed(ada, 9843, about(ada, "tools")),
    ["Requested on another repository"],
  ],
  [
    "a single run they asked for",
    signed(ada, 9840, about(stranger, "tools")),
    ["Requested on another repository"],
  ],
  ["a request to stop", signed(ada, 9844, about(ada, "tools")), []],
  ["a request for a repository that isn't theirs", signed(ada, 9843, about(bob, "garden")), []],
  ["a request of somebody else", signed(stranger, 9843, about(ada, "tools")), []],
  ["a run that hasn't begun", signed(loom, 39842, [...about(ada, "tools"), ["started_at", "soon"]]), []],
])("reads %s", (_, event, expected) => {
  const evidence = findNetworkEvidence([event], [loom], [tools, garden], new Set([ada, bob]));
  expect(evidence.get(loom)?.map(({ summary }) => summary)).toEqual(expected);
});

it("lets no service recommend itself by what it does for somebody followed", () => {
  const job = signed(loom, 9841, about(ada, "tools"));
  const request = signed(bob, 9843, about(bob, "garden"));
  const classify = (...events: NostrEvent[]) => {
    // The viewer is left out here but belongs to the circle below: their own request is no
    // contact's request.
    const people = new Set([ada, bob]);
    const circle = { viewer: me, people: new Set([me, ...people]), repositories: [tools, garden] };
    const facts = findViewerCoordinatorFacts(loom, circle, events, [], undefined);
    const context = { phase: "settled", signedIn: true, coverage: "complete", ...facts } as const;
    const found = findNetworkEvidence(events, [loom], [tools, garden], people).get(loom) ?? [];
    return [settleCiTrustResolution(found, "complete"), viewerCoordinatorEvidence(context, "read")];
  };
  const alone = { classification: "no-known-context", evidence: [] };
  // The service's job alone proves nothing, since nobody asked for it.
  expect(classify(job)).toMatchObject([alone, alone]);
  const kinds = [{ kind: "contact-request" }, { kind: "network-activity" }];
  const asked = { classification: "seen-in-your-network", evidence: kinds };
  // Bob's request concerns the garden, yet it makes the job on ada's tools count as well: being
  // asked by a maintainer once is enough.
  expect(classify(job, request)).toMatchObject([asked, asked]);
  // The viewer's own request also lets the job count, but adds no contact request. For the second
  // reader it weighs more and decides the classification.
  const ownRequest = signed(me, 9843, about(me, "garden"));
  expect(classify(job, ownRequest)).toMatchObject([
    { classification: "seen-in-your-network", evidence: [{ kind: "network-activity" }] },
    { classification: "maintainer-directed" },
  ]);
});

it("tells how a coordinator stands to the viewer and their circle", () => {
  // Makes the service active on the garden, while the signed result among the events below does so
  // for the tools. Together they give the two active repositories.
  const status = signed(loom, 39844, [
    ["d", `30617:${me}:garden`],
    ["a", `30617:${me}:garden`],
    ["s", "acting"],
    ["W", "linux"],
    ["R", "linux:x64"],
    ["expiration", "500"],
  ]);
  const events = [
    signed(me, 9843, about(me, "garden"), 20),
    signed(bob, 9844, about(bob, "garden"), 10), // taken back by what came later
    signed(ada, 9840, about(ada, "tools")),
    signed(me, 9840, about(me, "garden")), // one run is no standing request
    signed(loom, 9842, about(ada, "tools")),
  ];
  const circle = { viewer: me, people: new Set([me, ada, bob]), repositories: [tools, garden] };
  const facts = findViewerCoordinatorFacts(
    loom,
    circle,
    events,
    readRepositoryStatuses([status]),
    "git.example",
  );
  // Ada is the one contact with a request, as bob's event is a withdrawal. Active work counts for
  // both, ada through the tools and bob through the garden; the viewer has counts of their own and
  // isn't listed among the contacts.
  expect(facts).toEqual({
    viewerRequestedRepositoryCount: 1,
    viewerActiveRepositoryCount: 1,
    viewerGraspRepositoryCount: 1,
    verifiedGraspDomain: "git.example",
    requestedByContacts: [{ pubkey: ada, repositoryCount: 1 }],
    activeForContacts: [ada, bob].map((pubkey) => ({ pubkey, repositoryCount: 1 })),
    requestedByContactsRepositoryCount: 1,
    activeForContactsRepositoryCount: 2,
  });
  const context = { phase: "settled", signedIn: true, coverage: "complete", ...facts } as const;
  // Evidence still loading holds back the whole answer, even though the context itself has
  // settled.
  expect(viewerCoordinatorEvidence(context, "loading")).toEqual({ phase: "loading" });
  // Coverage is the weaker of the two: a complete context with partly read evidence gives
  // "partial".
  const resolution = viewerCoordinatorEvidence(context, "partly");
  expect(resolution).toMatchObject({ classification: "maintainer-directed", coverage: "partial" });
  // Compares each text up to its first dot, which is why the second one breaks off at "You list
  // git", inside the domain name.
  expect(
    resolution.phase === "settled" && resolution.evidence.map(({ detail }) => detail.split(".")[0]),
  ).toEqual([
    "You currently request this coordinator on 1 repository you maintain",
    "You list git",
    "1 person you follow has signed a standing or run-specific request for this coordinator across 1 repository they maintain",
    "Signed coordinator status or started CI activity was observed on 2 repositories maintained by 2 people you follow",
  ]);
});
