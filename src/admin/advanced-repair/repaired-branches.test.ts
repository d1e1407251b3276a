/*
 * Runs readRepairedBranches on small made-up teams and checks what it reports about branches to
 * sign, push or lose. The tests build a person's announcement as it stands, a repository resolved
 * with it, and the same announcement after an edit; signed states, stored copies and git servers
 * come from mocks. These mocks read `served`, `copies` and `states` when they are called, so a
 * test has to fill them before it calls readRepairedBranches. `copies` alone is emptied between
 * tests: `served` and `states.all` keep what an earlier test put there, so a test that depends on
 * one of them must assign it.
 */
import { npubEncode } from "nostr-tools/nip19";
import { beforeEach, expect, test, vi } from "vitest";
import {
  A,
  announcement,
  B,
  C,
  D,
  deletion,
  repositoryOf,
  signedMain,
} from "@/events/authority/test-announcements";
import { sampleEvent } from "@/events/sample-event";
import { openSampleServers, type SampleRefs } from "@/git/pool/sample-servers";
import { readRepairedBranches } from "./repaired-branches";

// The module is replaced as a whole, so whatever the code under test imports from push-ref-update
// has to be exported by sample-servers under the same name.
vi.mock("@/git/push/push-ref-update", () => import("@/git/pool/sample-servers"));
const served: { refs: SampleRefs; at: Record<string, SampleRefs> } = { refs: {}, at: {} };
/**
 * A server listed in `at` with no refs counts as empty, since `??` falls back to the shared refs
 * just for URLs that aren't listed.
 */
const refsAt = (cloneUrl: string) => served.at[cloneUrl] ?? served.refs;
const openServers = openSampleServers({ refsAt });
/**
 * Vitest moves vi.mock calls above the imports. vi.hoisted moves the map up with them, so that the
 * factory can refer to it.
 */
const copies = vi.hoisted(() => new Map<string, unknown>());
beforeEach(() => copies.clear());
// Copies are found by pubkey alone; kind and identifier are ignored. There is no `add`, which
// readNamed calls for events from relays: this works as long as askRelays below answers with none.
vi.mock("@/nostr/event-store", () => ({
  eventStore: { getReplaceable: (_kind: number, pubkey: string) => copies.get(pubkey) },
  deletionTombstones: { find: () => [] },
}));
const states = vi.hoisted(() => ({ all: [] as unknown[] }));
// All states come back, whoever was asked about. That a state is found here doesn't show that
// readNamed looked for its author.
vi.mock("@/nostr/loaders/current-replaceable", () => ({ findRepositoryStates: () => states.all }));
vi.mock("@/nostr/read-before-write/ask-relays", () => ({ askRelays: async () => ({ events: [] }) }));

const MAIN = "1".repeat(40);
const [ofAda, ofBen] = ["https://a.example/docs.git", "https://b.example/docs.git"];

// `having` lists the servers that have the commit. B's server goes and A's stays, so main is left
// behind in the first case alone: in the second A's server keeps it, and in the third B's server
// has nothing to lose.
test.each([
  ["only they have the code", [ofBen], ["main"]],
  ["the lead has it as well", [ofAda, ofBen], []],
  ["no server has it any more", [], []],
])(
  "whoever ends their own role is told which branches would go with their git server: %s",
  async (_, having, leftBehind) => {
    const state = signedMain(A, MAIN);
    states.all = [state];
    const own = announcement(B, `M A 10 | m B 10 | clone ${ofBen}`);
    const repo = repositoryOf(A, announcement(A, `M A 10 | m B 10 | clone ${ofAda}`), own);
    // Shadows the shared openServers, because here it matters who has the commit and not which
    // refs are served.
    const openServers = openSampleServers({ hasCommit: (cloneUrl) => having.includes(cloneUrl) });
    // The clone tag stays in the edited announcement. What takes the server away from the
    // repository is the end of B's record at 900.
    const ended = announcement(B, `M A 10 | m B 10 900 | clone ${ofBen}`, 2000);
    expect(await readRepairedBranches(repo, own, ended, openServers)).toMatchObject({ leftBehind });
  },
);

// B signed last, at 500. With an ended record that state still counts as the team's, so B may go
// and it is handed back as the fall-back. Without a record the change is refused. Where A signed
// the same commit at 400, the branches stay as they are, and there is neither a refusal nor a
// fall-back.
test.each([
  ["ends their role", "M A 900 | m A 0 900 | m B 0 900", [], false],
  ["leaves no record about themselves", "", [], true],
  ["leaves none, where the lead had signed the same", "", [signedMain(A, MAIN, 400)], false],
])(
  "whoever signed last in a team from before there were roles, and %s",
  async (_, records, others, isRefused) => {
    const state = signedMain(B, MAIN, 500);
    states.all = [state, ...others];
    const own = announcement(B, "maintainers A B");
    const repo = repositoryOf(A, announcement(A, "maintainers A B"), own);
    // No server can be opened, so the outcome has to come from the signed states and the records.
    const noServers = async () => undefined;
    const branches = await readRepairedBranches(repo, own, announcement(B, records, 2000), noServers);
    expect(branches.problem !== undefined).toBe(isRefused);
    // toBe asks for the very event that was signed, not for one with equal content.
    expect(branches.fallBack?.state).toBe(isRefused || others.length > 0 ? undefined : state);
  },
);

test("a lead whose git server alone has the code can’t leave their colleagues without it", async () => {
  // Both have signed the same commit, so A's going changes nothing about what is signed. The loss
  // comes from the servers alone: A's has the commit, and B's, which stays, doesn't.
  states.all = [signedMain(A, MAIN, 500), signedMain(B, MAIN, 400)];
  const own = announcement(A, `M A 10 | m B 10 | clone ${ofAda}`);
  const repo = repositoryOf(
    A,
    own,
    announcement(B, `m A 10 | m B 10 | m C 10 | clone ${ofBen}`),
    announcement(C, "m B 10 | m C 10"),
  );
  const openServers = openSampleServers({ hasCommit: (cloneUrl) => cloneUrl === ofAda });
  const ended = announcement(A, `M A 10 900 | m B 10 | clone ${ofAda}`, 2000);
  expect((await readRepairedBranches(repo, own, ended, openServers)).leftBehind).toEqual(["main"]);
});

test("a lead who pushed last can go though only somebody is left who came after that: nobody merges until they lead", async () => {
  states.all = [signedMain(A, MAIN, 500)];
  // B's records begin at 1500 and 1600, long after A's state of 500, and A's own ends at 1700. No
  // problem may come of this, neither a missing record nor a second repository.
  const own = announcement(A, "M A 10 | m B 1500");
  const repo = repositoryOf(A, own, announcement(B, "M A 1600 | m B 1600"));
  const ended = announcement(A, "M A 10 1700 | m B 1500", 2000);
  expect((await readRepairedBranches(repo, own, ended, openServers)).problem).toBeUndefined();
});

test("who was removed, and leads on alone, is told what was pushed since and their own git server lacks", async () => {
  states.all = [signedMain(A, MAIN)];
  const own = announcement(B, `M A 10 | m B 10 | clone ${ofBen}`);
  const repo = repositoryOf(A, announcement(A, `M A 10 | m B 10 500 | clone ${ofAda}`), own);
  const openServers = openSampleServers({ hasCommit: (cloneUrl) => cloneUrl === ofAda });
  const leading = announcement(B, `M A 10 900 | m B 10 900 | M B 900 | clone ${ofBen}`, 2000);
  const branches = await readRepairedBranches(repo, own, leading, openServers);
  // Missing branches are reported in one of two lists. B was removed at 500 and is no confirmed
  // maintainer before the edit, so what B's server lacks is for B to push, not something the team
  // would lose.
  expect(branches).toMatchObject({ leftBehind: [], toPush: ["main"] });
});

test("whoever carries a repository on alone keeps the branches of their own beside those of the team", async () => {
  const mine = { "refs/heads/mine": "2".repeat(40) };
  // The servers have main, which A signed, and a branch that no state mentions.
  served.refs = { "refs/heads/main": MAIN, ...mine };
  states.all = [signedMain(A, MAIN)];
  const clone = `clone https://b.example/${npubEncode(B)}/docs.git`;
  const own = announcement(B, `M A 10 | m B 10 | ${clone}`);
  const repo = repositoryOf(B, announcement(A, "M A 10 | m B 10 500"), own);
  const leading = announcement(B, `M A 10 900 | m B 10 900 | M B 900 | ${clone}`, 2000);
  const branches = await readRepairedBranches(repo, own, leading, openServers);
  expect(branches).toMatchObject({ onlyThere: [], dropped: [] });
  // main is absent here, since the state that is taken over has it already. `elsewhere` holds what
  // must be signed in addition.
  expect(branches.takeOver?.elsewhere).toEqual([
    { name: "refs/heads/mine", commitId: mine["refs/heads/mine"] },
  ]);
});

test("whoever goes on alone after the lead has deleted their copy signs what their own git servers have, also where these differ", async () => {
  const [one = "", two = ""] = ["one", "two"].map(
    (host) => `https://${host}.example/${npubEncode(B)}/docs.git`,
  );
  // The servers have different branches, so nothing contradicts and both can be signed. These URLs
  // stay in `at` after this test, which doesn't disturb others as long as they use other hosts.
  served.at = { [one]: { "refs/heads/main": MAIN }, [two]: { "refs/heads/dev": "2".repeat(40) } };
  states.all = [signedMain(B, "3".repeat(40))]; // never pushed: nobody counted by then
  const own = announcement(B, `M A 10 | m B 10 | clone ${one} ${two}`);
  // A's deletion is passed in place of an announcement, so that B is the only one left to resolve
  // the repository from.
  const repo = repositoryOf(B, own, deletion(A, 900, ["a", `30617:${A}:docs`]));
  const newer = "4".repeat(40);
  // Only `newer` has a past: it is built on MAIN. Other tips know just themselves, so a server's
  // "2…" and MAIN count as unrelated.
  const historyOf = (tip: string) => (tip === newer ? [newer, MAIN] : [tip]);
  const openServers = openSampleServers({ refsAt, historyOf });
  const leading = announcement(B, `M B 1000 | m B 10 1000 | m A 10 900 | clone ${one} ${two}`, 2000);
  const { takeOver } = await readRepairedBranches(repo, own, leading, openServers);
  expect(takeOver?.elsewhere.map(({ name }) => name)).toEqual(["refs/heads/main", "refs/heads/dev"]);
  // Which of two is meant can't be told: nothing is signed, so that neither goes.
  served.at[two] = { "refs/heads/main": "2".repeat(40) };
  // Nothing has to be opened anew after a change to `served.at`, because refsAt looks there at
  // each request.
  expect(await readRepairedBranches(repo, own, leading, openServers)).toMatchObject({
    takeOver: undefined,
    onlyThere: [],
  });
  served.at[two] = { "refs/heads/main": newer };
  const { takeOver: ofNewer } = await readRepairedBranches(repo, own, leading, openServers);
  // Now one version contains the other, so it can be told which is meant: the newer one is signed,
  // though the first server still has MAIN.
  expect(ofNewer?.elsewhere).toEqual([{ name: "refs/heads/main", commitId: newer }]);
  // The same where the lead still has an older version.
  states.all = [signedMain(A, MAIN)];
  // This time A's copy stands and has B removed at 500. A's signed MAIN is part of the history of
  // `newer`, so B's version still wins.
  const ofTeam = repositoryOf(B, announcement(A, "M A 10 | m B 10 500"), own);
  const parted = await readRepairedBranches(ofTeam, own, leading, openServers);
  expect(parted.takeOver?.elsewhere).toEqual([{ name: "refs/heads/main", commitId: newer }]);
  expect(parted.onlyThere).toEqual([]);
});

test("whoever follows a lead that has no role records yet signs their branches, and reads what their own git server would drop", async () => {
  const tag = "7".repeat(40); // servers that are pushed to don't tell what it stands for
  served.refs = { "refs/heads/mine": "2".repeat(40), "refs/tags/v1": tag };
  // The state has the tag object under v1 and the commit it points to under the peeled name ending
  // in `^{}`. The servers tell the first of these alone, which must be enough to see that v1 is
  // the same on both sides.
  states.all = [
    sampleEvent({
      kind: 30618,
      pubkey: A,
      tags: [
        ["d", "docs"],
        ["refs/heads/main", MAIN],
        ["refs/tags/v1", tag],
        ["refs/tags/v1^{}", MAIN],
      ],
    }),
  ];
  const clone = `clone https://b.example/${npubEncode(B)}/docs.git`;
  const own = announcement(B, clone);
  // The repository is resolved from B's announcement alone. A's copy is found through the new
  // records, which name A.
  copies.set(A, announcement(A, ""));
  const repo = repositoryOf(B, own);
  const following = announcement(B, `M A 900 | m B | ${clone}`, 2000);
  expect(await readRepairedBranches(repo, own, following, openServers)).toMatchObject({
    onlyThere: ["mine"],
    // Else their old branches would count once they are invited. They outdo nobody, whatever date the lead signed.
    takeOver: { state: states.all[0], rival: undefined },
  });
  states.all = [sampleEvent({ kind: 30618, pubkey: A, tags: [["d", "docs"]] })]; // whose last branch was deleted
  const { onlyThere } = await readRepairedBranches(repo, own, following, openServers);
  // A's state has no branches any more, so v1 no longer matches anything and is reported beside
  // mine.
  expect(onlyThere).toEqual(["mine", "v1"]);
});

test("whoever follows the lead who has removed their only link to the team reads that their last merge would go", async () => {
  copies.clear();
  const merged = "2".repeat(40);
  served.refs = { "refs/heads/main": merged };
  // B's merge, at 1200, is newer than A's state of 1100. Both are called main, so what would go is
  // a commit, not a name that A's team lacks.
  states.all = [signedMain(B, merged, 1200), signedMain(A, MAIN, 1100)];
  const clone = `clone https://b.example/${npubEncode(B)}/docs.git`;
  const own = announcement(B, `maintainers C B | ${clone}`);
  const repo = repositoryOf(
    C,
    announcement(A, "M A | m B | m D 500 | m C 0 900"),
    own,
    announcement(C, "maintainers C A B"),
    announcement(D, "M A 600 | m D 600 | m C 0 defer"),
  );
  // Makes sure that the sample team is what the test needs: the page was opened for C, yet A
  // leads.
  expect(repo.leadResolution.leadMaintainer).toBe(A);
  const following = announcement(B, `M A 1300 | m B | m C 0 1300 | ${clone}`, 2000);
  expect(await readRepairedBranches(repo, own, following, openServers)).toMatchObject({
    onlyThere: ["main"],
    areRecordsFirst: true,
  });
});

test("whoever names another lead signs nothing of theirs while their own team still counts what they sign", async () => {
  served.refs = {};
  // Pubkeys double as commit ids, which gives the two states different branches without further
  // constants.
  const [ofOwnTeam, ofOther] = [C, A].map((pubkey) => signedMain(pubkey, pubkey));
  states.all = [ofOwnTeam, ofOther];
  const own = announcement(B, "M C | m B");
  const repo = repositoryOf(C, announcement(C, "M C | m B"), own);
  copies.set(A, announcement(A, "M A"));
  const turning = (roles: string) =>
    readRepairedBranches(repo, own, announcement(B, roles, 2000), openServers);
  // A doesn't name B yet, so B may sign A's branches just while no other team counts B. With “m C”
  // kept, C's team still does; without it, nobody does, and A's state is taken over.
  expect((await turning("M A | m B | m C")).takeOver).toBeUndefined();
  expect((await turning("M A | m B")).takeOver?.state).toBe(ofOther);
});

test("whoever begins to lead signs also what was pushed beside a colleague's date that is far ahead", async () => {
  const topic = { name: "refs/heads/topic", commitId: "2".repeat(40) };
  served.refs = { "refs/heads/main": MAIN, [topic.name]: topic.commitId };
  // This many seconds since 1970 lies in the year 2096, so a state dated today can't be newer. It
  // has to be reported as the rival, while topic is still signed.
  const ahead = signedMain(A, MAIN, 4_000_000_000);
  states.all = [ahead];
  const clone = `clone https://b.example/${npubEncode(B)}/docs.git`;
  const own = announcement(B, `M A 10 | m B 10 | ${clone}`);
  const repo = repositoryOf(A, announcement(A, "M A | m B 10"), own);
  const leading = announcement(B, `M A 10 900 | m B 10 900 | M B 900 | m A 900 | ${clone}`, 2000);
  const { takeOver } = await readRepairedBranches(repo, own, leading, openServers);
  expect(takeOver).toMatchObject({ elsewhere: [topic], rival: ahead });
});

test("whoever begins to lead takes no commit back that the team has which they belong to", async () => {
  served.refs = {};
  const newest = signedMain(C, "2".repeat(40), 1200);
  states.all = [signedMain(A, MAIN, 1100), newest];
  const own = announcement(B, "maintainers A B");
  const repo = repositoryOf(
    C,
    announcement(A, "M C 900 | m A | M A 0 900"),
    own,
    announcement(C, "M C 900 | m A | m B"),
  );
  // B starts from the team's branches only as one of its confirmed maintainers, so this has to
  // hold first. B's new records name A but not C; going by A's state of 1100 would undo C's of
  // 1200.
  expect(repo.confirmedMaintainers).toContain(B);
  const leading = announcement(B, "M B | m A", 2000);
  const { takeOver } = await readRepairedBranches(repo, own, leading, openServers);
  expect(takeOver?.state).toBe(newest);
});

test("whoever follows a lead goes on from what a colleague of theirs merged last, whom the own page never met", async () => {
  served.refs = {};
  // B's records name A and not C. C is found in a second round, through A's copy.
  copies.set(A, announcement(A, "M A 10 | m C 10"));
  copies.set(C, announcement(C, "M A 10 | m C 10"));
  // A's state is dated 100 and C's 101, so C's is the newest.
  const [older, merged] = [A, C].map((pubkey, place) =>
    sampleEvent({ kind: 30618, pubkey, created_at: 100 + place, tags: [["refs/heads/main", pubkey]] }),
  );
  states.all = [older, merged];
  const own = announcement(B, "M B 10");
  const following = announcement(B, "M B 10 900 | M A 900 | m B 900", 2000);
  const { takeOver } = await readRepairedBranches(repositoryOf(B, own), own, following, openServers);
  expect(takeOver?.state).toBe(merged);
});

test("whoever begins to lead signs the branches anew: what they had signed while away would count once a colleague left", async () => {
  served.refs = {};
  const latest = signedMain(A, MAIN, 500);
  // B's record in A's copy runs from 100 to 200 and again from 400, so B's state of 300 falls into
  // the gap. A's of 500 is the one to sign.
  states.all = [latest, signedMain(B, "2".repeat(40), 300)];
  const own = announcement(B, "M A 100 | m B 100");
  const repo = repositoryOf(A, announcement(A, "M A | m B 100 200 400"), own);
  const leading = announcement(B, "M A 100 900 | M B 900 | m B 100 200 400 900 | m A 900", 2000);
  const { takeOver } = await readRepairedBranches(repo, own, leading, openServers);
  expect(takeOver?.state).toBe(latest);
});

test("whoever goes over to a lead through whom they also stay in the former team takes back nothing that is merged there", async () => {
  served.refs = {};
  // D's state of 500 is newer than C's of 400. B still counts in the former team through D, so
  // signing C's MAIN today would outdo D's merge there.
  states.all = [signedMain(D, "2".repeat(40), 500), signedMain(C, MAIN, 400)];
  // C has parted from A. Both list D, who still links them, and A still lists C.
  const others = [
    announcement(A, "M A | m C 100 | m D 100"),
    announcement(C, "M C 300 | m A 100 300 | m D 100 | m B 350"),
    announcement(D, "M A 100 | m D 100"),
  ];
  const own = announcement(B, "maintainers A B");
  const following = announcement(B, "M C 900 | m B | m A 0 900", 2000);
  const repair = readRepairedBranches(repositoryOf(C, ...others, own), own, following, openServers);
  expect((await repair).takeOver).toBeUndefined();
});

test("of two who named each other as the lead, one leads again, though their own git server has what the other one pushed", async () => {
  served.refs = { "refs/heads/main": "2".repeat(40) };
  states.all = [signedMain(A, "2".repeat(40), 600), signedMain(B, MAIN, 400)]; // B’s server follows A’s
  const clone = `clone https://b.example/${npubEncode(B)}/docs.git`;
  const own = announcement(B, `M B 100 500 | M A 500 | m B 100 500 | ${clone}`);
  const repo = repositoryOf(B, announcement(A, "M A 100 500 | M B 500 | m A 500"), own);
  // Each ended their own lead at 500 in favour of the other, which leaves nobody confirmed. The
  // commit on B's server is the one A signed at 600, so it isn't reported as being only there.
  expect(repo.confirmedMaintainers).toEqual([]);
  const leading = announcement(B, `M B 100 500 900 | M A 500 900 | m B 100 500 | ${clone}`, 2000);
  expect(await readRepairedBranches(repo, own, leading, openServers)).toMatchObject({ onlyThere: [] });
});

test("who comes back is named once with the branches that their git server drops", async () => {
  const mine = "2".repeat(40);
  served.refs = { "refs/heads/mine": mine };
  states.all = [signedMain(A, MAIN)];
  const own = announcement(A, "M A | m C 10 500");
  const coming = announcement(C, `M A | m C | clone https://c.example/${npubEncode(C)}/docs.git`);
  // C's announcement now arrives twice, from the store and with the repository. Copies are reduced
  // to the latest per person, which keeps C from being listed twice.
  copies.set(C, coming);
  const inviting = announcement(A, "M A | m C 10 500 900", 2000);
  const branches = await readRepairedBranches(repositoryOf(A, own, coming), own, inviting, openServers);
  expect(branches.dropped).toEqual([{ pubkey: C, names: ["mine"] }]);
});

// The cases differ in D's record about C. Ended at 700, it leaves C out and A may follow D; open,
// it would bring C along, who has led a repository of their own since 600.
test.each([
  ["m C 0 700", undefined],
  [
    "m C",
    expect.stringMatching(new RegExp(`^${C} leads a repository of their own.*, or ${D} to remove them`)),
  ],
])(
  "nobody follows a lead with “%s” while somebody would come along who leads a repository of their own",
  async (ofThird, problem) => {
    states.all = [signedMain(D, MAIN)];
    const own = announcement(A, "M A | m B | m C | m D 10 400");
    const others = [
      announcement(B, "maintainers A B"),
      announcement(C, "M A 0 600 | M C 600 | m A | m B"),
      announcement(D, `M A 0 500 | M D 500 | m A | m B | ${ofThird}`),
    ];
    for (const other of others) copies.set(other.pubkey, other);
    const following = announcement(A, "M A 0 900 | M D 900 | m A 900 | m B | m C 0 900", 2000);
    const repo = repositoryOf(A, own, ...others);
    expect(await readRepairedBranches(repo, own, following, openServers)).toMatchObject({
      problem,
    });
  },
);
