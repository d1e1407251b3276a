/*
 * Checks which branches and tags that git servers hold are carried over into the next signed state
 * after a maintainer has left or been removed. Nothing goes over a network: servers.refs says what
 * the servers answer, by place, and relays.states what has been signed. Commit ids are small
 * numbers, where a higher one contains all the lower. A test describes the people with
 * announcements and deletions, sets both stores, and compares what readRefsToKeep or
 * readRefsAfterMove gives with the last state, which has main and dev at 2. Both stores must be
 * set before the call, as the mocks read them when asked.
 */
import { npubEncode } from "nostr-tools/nip19";
import type { NostrEvent } from "nostr-tools/pure";
import { beforeEach, expect, test, vi } from "vitest";
import { resolveCopyOf } from "@/events/authority/resolve-repository";
import { A, announcement, B, C, D, deletion, repositoryOf } from "@/events/authority/test-announcements";
import { DeletionRequestFactory } from "@/events/discussion/deletion-request";
import { sampleEvent } from "@/events/sample-event";
import { deletionTombstones } from "@/nostr/event-store";
import { openSampleServers, type SampleRefs, sampleServers } from "../pool/sample-servers";
import { readRefsToKeep } from "./read-refs-to-keep";
import { readRefsAfterMove } from "./refs-on-servers";

// Vitest lifts this above the imports, so readRefsToKeep gets the sample servers and no git runs.
vi.mock("./push-ref-update", () => import("../pool/sample-servers"));
/** Of those that are asked, in this order. */
const servers: { refs: (SampleRefs | undefined)[] } = { refs: [] };
/** Each commit is built on the one before, and one is lost. */
const served = {
  // Answers go by the place of a URL in the list, whatever its host. Undefined is a server that
  // doesn't answer.
  refsAt: (_: string, place: number) => servers.refs[place],
  hasCommit: (_: string, id: string) => id !== "9",
  // The tip "3" gives 3, 2, 1, so 3 is ahead of the signed 2, and 1 is behind it. An id that is no
  // number, such as "?", gives an empty history.
  historyOf: (tip: string) => Array.from({ length: Number(tip) }, (_, age) => String(Number(tip) - age)),
};
const pool = sampleServers(served, [""]);

const signed = { "refs/heads/main": "2", "refs/heads/dev": "2" };
/**
 * The dates in the tests are relative to this 50,000: a signature at 55,000 is newer than the last
 * state, and one at 40,000 is older.
 */
const latest = sampleEvent({
  kind: 30618,
  created_at: 50_000,
  tags: [["d", "docs"], ...Object.entries(signed)],
});
/**
 * The second announcement ends B's own role at 60,000, after the last state. That makes B the
 * colleague who has gone.
 */
const team = repositoryOf(A, announcement(A, "M A 10 | m B 10"), announcement(B, "M A 10 | m B 10 60000"));
/**
 * B's state has a date far in the future. A's is older than the last state, which no longer names
 * its tag, so that tag counts as deleted. C isn't in the team, so C's state proves nothing there.
 */
const states = [
  sampleEvent({ kind: 30618, pubkey: B, created_at: 4_000_000_000, tags: [["refs/tags/v3", "1"]] }),
  sampleEvent({ kind: 30618, pubkey: A, created_at: 40_000, tags: [["refs/tags/leaked", "1"]] }),
  sampleEvent({ kind: 30618, pubkey: C, created_at: 55_000, tags: [["refs/heads/dev", "3"]] }),
];
const relays = { states };
// Tests replace the list, and the next one must not inherit that.
beforeEach(() => {
  relays.states = states;
});
// This is lifted above the constants too, so relays may be touched only when the function is
// called, not while the mock is set up.
vi.mock("@/nostr/loaders/current-replaceable", () => ({ findRepositoryStates: () => relays.states }));
const urlsOf = (pubkey: string, hosts: string[]) =>
  hosts.map((host) => `https://${host}.example/${npubEncode(pubkey)}/docs.git`);
const ahead = { ...signed, "refs/heads/dev": "3" };
const withTag = { ...signed, "refs/tags/v2": "1" };
// Two servers of three that agree are enough. One that stands alone beside a silent one settles
// nothing, so the reading is refused and no ref is dropped unseen. Dev at 1 is in the history of
// the signed 2 and brings nothing new. The tag v3 is on one server only, but B's signature backs
// it.
test.each<[what: string, refs: (SampleRefs | undefined)[], kept: SampleRefs | "refused"]>([
  ["two of three servers are ahead, and one sleeps", [ahead, ahead, undefined], { "refs/heads/dev": "3" }],
  ["one server lags behind, and the other sleeps", [{ ...signed, "refs/heads/dev": "1" }, undefined], {}],
  ["one server alone tells of a tag, while the other sleeps", [withTag, undefined], "refused"],
  [
    "one of two has what they signed with a date far ahead",
    [{ ...signed, "refs/tags/v3": "1" }, signed],
    { "refs/tags/v3": "1" },
  ],
  ["one of two still has what was deleted since", [{ ...signed, "refs/tags/leaked": "1" }, signed], {}],
  ["one server alone tells of new commits, while the other sleeps", [ahead, undefined], "refused"],
])("after a colleague has gone, the next state keeps what they had pushed: %s", async (_, refs, kept) => {
  servers.refs = refs;
  // There is one URL for each answer, so that the places in both lists match.
  const graspCloneUrls = refs.map((_, place) => `https://${place}.example/${npubEncode(A)}/docs.git`);
  // A rejection becomes a value here, so that one table can hold both kinds of result.
  const found = await readRefsToKeep({ ...team, graspCloneUrls }, latest, pool).then(
    (all) => Object.fromEntries(all.map(({ name, commitId }) => [name, commitId])),
    () => "refused",
  );
  expect(found).toEqual(kept);
});

test("while a push is under way, servers bring back neither older commits nor a tag that was just deleted", async () => {
  const now = Math.floor(Date.now() / 1000);
  const own = announcement(A, `M A 10 | m B 10 | clone ${urlsOf(A, ["one", "two"]).join(" ")}`);
  const repo = repositoryOf(A, own, announcement(B, `M A 10 | m B 10 ${now - 60}`));
  const keptOf = async (refs: SampleRefs, created_at: number) => {
    // Both servers say the same, so only the age of the last state decides what is kept.
    servers.refs = [refs, refs];
    return (await readRefsToKeep(repo, { ...latest, created_at }, pool)).map(({ name }) => name);
  };
  const behind = { ...withTag, "refs/heads/main": "1" };
  // The state is 30 seconds old, and the servers may not have caught up with it. Main at 1 and the
  // unlisted tag are taken for leftovers.
  expect(await keptOf(behind, now - 30)).toEqual([]);
  // Main at 3 contains the signed 2, so keeping it loses nothing even during a push. The tag is
  // still left out.
  expect(await keptOf({ ...behind, "refs/heads/main": "3" }, now - 30)).toEqual(["refs/heads/main"]);
  // After an hour the servers are believed, even where main at 1 is older than what was signed.
  expect(await keptOf(behind, now - 3600)).toEqual(["refs/heads/main", "refs/tags/v2"]); // it came to nothing
});

// In all rows B's part ends at 60,000, after the push at 55,000. In the last one it starts at
// 55,600 by the list, 600 seconds after that push, and the push counts all the same.
test.each<[what: string, going: NostrEvent, listed?: string]>([
  ["deletes their copy", deletion(B, 60_000, ["a", `30617:${B}:docs`])],
  ["ends their role, and names nobody any more", announcement(B, "m B 10 60000")],
  ["does so, and the lead takes them off the list", announcement(B, "m B 10 60000"), "m B 10 70000"],
  ["had it by a clock ten minutes ahead of theirs", announcement(B, "m B 55600 60000"), "m B 55600"],
])(
  "a colleague's last push stays where a git server lags behind when that colleague %s",
  async (_, going, listed = "m B 10") => {
    const own = announcement(A, `M A 10 | ${listed} | clone ${urlsOf(A, ["one", "two"]).join(" ")}`);
    const repo = repositoryOf(A, own, going);
    // One server has dev at 3 and the other still has 2, so the servers alone don't settle it, and
    // B's signature has to.
    servers.refs = [ahead, signed];
    const push = sampleEvent({ kind: 30618, pubkey: B, created_at: 55_000, tags: Object.entries(ahead) });
    const afterPush = async (...pushed: NostrEvent[]) => {
      relays.states = pushed;
      return readRefsToKeep(repo, latest, pool);
    };
    // Without a signature, one server of two isn't enough. The next check adds only B's state from
    // 55,000, and dev stays at 3.
    expect(await afterPush()).toEqual([]);
    expect(await afterPush(push)).toEqual([{ name: "refs/heads/dev", commitId: "3" }]);
    expect(await afterPush({ ...push, created_at: 61_000 })).toEqual([]); // servers may still take it: they go by the lists
  },
);

test.each([
  ["", "M A 10", "M A 10"],
  [" and the lead has left as well", "M D 10 70000 | M A 70000 | m A 10", "M D 10"],
  [" and they had yet to follow a new lead", "M B 10 50000 | M A 50000 | m A 10", "M B 10 60000 | m A 10"],
])(
  "what a colleague pushed last stays though all git servers have gone back since%s, and nothing of an invited person’s fork comes in",
  async (_, leads, ofBen) => {
    const clone = urlsOf(A, ["one", "two"]).join(" ");
    const own = announcement(A, `${leads} | m B 10 | m C 51000 | clone ${clone}`);
    const gone = deletion(C, 62_000, ["a", `30617:${C}:docs`]);
    const repo = repositoryOf(A, own, announcement(B, `${ofBen} | m B 10 60000`), gone);
    const stateOf = (pubkey: string, created_at: number, refs: SampleRefs) =>
      sampleEvent({ kind: 30618, pubkey, created_at, tags: Object.entries(refs) });
    // Of B's four additions two can't be kept: "?" has no history, and hasCommit denies "9". What
    // C signed for the fork stays out, since C was only invited, at 51,000, and deleted their copy
    // later.
    relays.states = [
      stateOf(B, 55_000, {
        ...ahead,
        "refs/tags/v3": "1",
        "refs/heads/never-pushed": "?",
        "refs/heads/lost": "9",
      }),
      stateOf(C, 61_000, { "refs/heads/mine": "2" }),
    ];
    // Neither server has moved past the last state, so what is kept can come only from B's
    // signature.
    servers.refs = [signed, signed];
    const kept = await readRefsToKeep(repo, latest, pool);
    expect(kept.map(({ name, commitId }) => [name, commitId])).toEqual([
      ["refs/heads/dev", "3"],
      ["refs/tags/v3", "1"],
    ]);
  },
);

test("what somebody had pushed with a date far ahead stays when they delete their copy, though that signature goes", async () => {
  const state = sampleEvent({ kind: 30618, pubkey: B, created_at: 4e9, tags: Object.entries(ahead) });
  // The request is made for B's copy together with the state, and its tags go into the deletion
  // below. With the relays emptied, that deletion is the only trace of the signature.
  const request = await DeletionRequestFactory.forRepository(announcement(B, "M A 10 | m B 10"), state);
  const gone = deletion(B, 60_000, ...request.tags);
  // The first lookup alone gets the deletion; later ones reach the real store.
  vi.spyOn(deletionTombstones, "find").mockReturnValueOnce([gone]);
  relays.states = [];
  const own = announcement(A, `M A 10 | m B 10 | clone ${urlsOf(A, ["one", "two"]).join(" ")}`);
  servers.refs = [ahead, signed];
  const kept = await readRefsToKeep(repositoryOf(A, own, gone), latest, pool);
  expect(kept).toEqual([{ name: "refs/heads/dev", commitId: "3" }]);
});

// The number is the date of the last state, which doesn't name the tag. It lies after the tag's
// signature at 4,000,000,000 in the first row, and after B's end at 60,000 in the others.
test.each<[when: string, deleted: number, left: NostrEvent]>([
  ["with a date after that", 4e9 + 1, announcement(B, "M A 10 | m B 10 60000")],
  ["after they had gone", 70_000, announcement(B, "M A 10 | m B 10 60000")],
  [
    "after they had deleted their copy, and before they came back",
    70_000,
    announcement(B, "M A 10 | m B 10"),
  ],
])(
  "a tag that somebody pushed with a date far ahead stays deleted where a colleague deleted it %s",
  async (_, deleted, ofBen) => {
    const urls = urlsOf(A, ["one", "two"]).join(" ");
    const own = announcement(A, `M A 10 | m B 10 | m C 10 80000 | clone ${urls}`);
    const repo = repositoryOf(A, own, ofBen, announcement(C, "M A 10 | m C 10 80000"));
    const pushed = sampleEvent({ kind: 30618, pubkey: B, created_at: 4e9, tags: Object.entries(withTag) });
    const request = await DeletionRequestFactory.forRepository(ofBen, pushed);
    const isBack = repo.confirmedMaintainers.includes(B);
    // Someone who is back had deleted their copy with its state, so the state is found through the
    // deletion only. In the other rows the relays still have it.
    if (isBack)
      vi.spyOn(deletionTombstones, "find").mockReturnValueOnce([deletion(B, 60_000, ...request.tags)]);
    relays.states = isBack ? [] : [pushed];
    // One server still has the tag, and B had signed it, which elsewhere is enough to keep a ref.
    // Here the later deletion has to win.
    servers.refs = [withTag, signed];
    expect(await readRefsToKeep(repo, { ...latest, created_at: deleted }, pool)).toEqual([]);
  },
);

test("what somebody gone had pushed stays when a colleague signs next whose own list never named them", async () => {
  const lead = announcement(A, `M A 10 | m B 10 | m C 10 | clone ${urlsOf(A, ["one"]).join(" ")}`);
  const gone = deletion(C, 60_000, ["a", `30617:${C}:docs`]);
  // This is the repository as B's own announcement gives it, which doesn't name C. The lead's list
  // has to be consulted for C's part to be known.
  const copy = resolveCopyOf(repositoryOf(A, lead, announcement(B, "M A 10 | m B 10"), gone), B);
  // Dev at 3 is backed by the state that C signed at 55,000, before the deletion at 60,000. It is
  // among the states that are set before each test.
  servers.refs = [ahead];
  expect(copy && (await readRefsToKeep(copy, latest, pool))).toEqual([
    { name: "refs/heads/dev", commitId: "3" },
  ]);
});

test("one server is not believed for whom somebody has only invited, nor for whom they removed and who signs with a date that is still to come", async () => {
  const clone = urlsOf(A, ["one", "two"]).join(" ");
  const own = announcement(A, `M A 10 | m B 10 60000 | m C 51000 | clone ${clone}`);
  const repo = repositoryOf(A, own, announcement(B, "M A 10 | m B 10"));
  // Dev at 3 is backed only by C, who was invited at 51,000, and v3 only by B's state from the far
  // future. It was A who ended B's role here, not B, so that date doesn't count.
  servers.refs = [{ ...ahead, "refs/tags/v3": "1" }, signed];
  expect(await readRefsToKeep(repo, latest, pool)).toEqual([]);
});

test("what a colleague pushed with a date that is still to come stays when they lead apart", async () => {
  const own = announcement(A, `M A 10 | m B 10 | clone ${urlsOf(A, ["one", "two"]).join(" ")}`);
  const repo = repositoryOf(A, own, announcement(B, "M B 51000 | m B 10 51000 | m A 51000 60000"));
  expect(repo.confirmedMaintainers).toEqual([A]);
  // The same future state of B backs the tag as in the test above, but here B left to lead alone
  // and wasn't removed, so it is kept.
  servers.refs = [{ ...signed, "refs/tags/v3": "1" }, signed];
  const kept = await readRefsToKeep(repo, latest, pool);
  expect(kept).toEqual([{ name: "refs/tags/v3", commitId: "1" }]);
});

test.each([
  ["was only invited", ""],
  ["leads their own repository again", "M C | M A 51000 52000 | m C 51000 52000"],
])(
  "git servers that follow somebody who %s bring in nothing of theirs, and take nothing that a colleague had pushed",
  async (_, rolesOfC) => {
    const own = announcement(A, `M A 10 | m B 10 | m C 51000 | clone ${urlsOf(A, ["one", "two"]).join(" ")}`);
    const repo = repositoryOf(A, own, announcement(B, "m B 10 60000"), announcement(C, rolesOfC));
    const stateOf = (pubkey: string, created_at: number, refs: SampleRefs) =>
      sampleEvent({ kind: 30618, pubkey, created_at, tags: Object.entries(refs) });
    // Main at 4 contains the signed 2 and both servers agree on it, yet only C has signed it.
    // Neither being ahead nor agreement is enough for a fork.
    const ofInvited = { "refs/heads/main": "4", "refs/heads/mine": "1" };
    relays.states = [
      stateOf(B, 55_000, ahead),
      stateOf(C, 61_000, { ...ofInvited, "refs/heads/unpushed": "5" }),
    ];
    // Dev is missing on both servers, so B's signature alone has to bring it back at 3.
    servers.refs = [ofInvited, ofInvited];
    const kept = await readRefsToKeep(repo, latest, pool);
    expect(kept).toEqual([expect.objectContaining({ name: "refs/heads/dev", commitId: "3" })]);
  },
);

test("nobody signs what only the git server of somebody has whom they remove: it could be fetched from nowhere", async () => {
  const [ofLead = "", going = ""] = [A, B].flatMap((owner) => urlsOf(owner, ["one"]));
  const own = announcement(A, `M A 10 | m B 10 | clone ${ofLead}`);
  const repo = repositoryOf(A, own, announcement(B, `M A 10 | m B 10 | clone ${going}`));
  // The lead's server comes first and B's second, and only B's has the two tags.
  servers.refs = [signed, { ...signed, "refs/tags/v3": "1", "refs/tags/v4": "4" }];
  const tags = [
    ["refs/tags/v3", "1"],
    ["refs/tags/v4", "4"],
  ];
  relays.states = [sampleEvent({ kind: 30618, pubkey: B, created_at: 55_000, tags })];
  // The lead's server has commits below 4 and B's has them all. So v3 at 1 can still be fetched
  // after the move, while v4 at 4 would go with B's server.
  const hasCommit = (url: string, id: string) => url === going || Number(id) < 4;
  const openServers = openSampleServers({ ...served, hasCommit });
  // This is the last state with a later date, not the refs of the same name that the other tests
  // use.
  const ahead = { ...latest, created_at: 4_000_000_000 };
  expect(await readRefsAfterMove(repo, ahead, [ofLead], openServers)).toEqual({
    kept: [{ name: "refs/tags/v3", commitId: "1" }],
    leftBehind: [{ name: "refs/tags/v4", commitId: "4" }],
  });
  servers.refs[0] = undefined; // it doesn't answer now, and may have both
  // A silent server can't be said to lack a commit, so neither tag is given up.
  expect((await readRefsAfterMove(repo, ahead, [ofLead], openServers)).kept).toHaveLength(2);
});

test.each([
  ["where none is left that would drop anything", "https://git.example/docs.git", true],
  ["but not while another one may have what somebody gone had pushed", urlsOf(A, ["one"])[0] ?? "", false],
])("somebody can go whose git server is gone for good, %s", async (_, ofLead, mayGo) => {
  const own = announcement(A, `M A 10 | m B 10 | m C 10 60000 | clone ${ofLead}`);
  const repo = repositoryOf(A, own, announcement(B, `M A 10 | m B 10 | clone ${urlsOf(B, ["two"])[0]}`));
  // No server answers in either row. What differs is the lead's URL: only the second one has an
  // owner's npub in its path.
  servers.refs = repo.graspCloneUrls.map(() => undefined);
  const reading = readRefsAfterMove(repo, latest, [ofLead], openSampleServers(served));
  if (mayGo) expect(await reading).toEqual({ kept: [], leftBehind: [] });
  else await expect(reading).rejects.toThrow("None of the git servers tells");
});

test("a moderator moves no branch, however many git servers they announce", async () => {
  const repo = repositoryOf(
    A,
    announcement(A, `M A 10 | m B 10 60000 | o C 10 | clone ${urlsOf(A, ["one"]).join(" ")}`),
    announcement(C, `M A 10 | o C 10 | clone ${urlsOf(C, ["two", "three"]).join(" ")}`),
  );
  // Makes sure that the moderator's two servers are among those asked. Otherwise the result below
  // would be empty for the wrong reason.
  expect(repo.graspCloneUrls).toHaveLength(3);
  // Two servers of three are ahead, which was enough in the first table. Here both are announced
  // by C, whose role doesn't let them move a branch. Answers are chosen by host, so the order of
  // the URLs doesn't matter.
  servers.refs = repo.graspCloneUrls.map((url) => (url.includes("//one.") ? signed : ahead));
  expect(await readRefsToKeep(repo, latest, pool)).toEqual([]);
});

test("whom somebody has only invited, and whose fork is up to date, takes away nothing that a colleague had pushed who deleted their copy", async () => {
  const own = announcement(A, `M A 10 | m B 10 | m C 51000 | clone ${urlsOf(A, ["one", "two"]).join(" ")}`);
  const repo = repositoryOf(A, own, deletion(B, 60_000, ["a", `30617:${B}:docs`]), announcement(C, ""));
  servers.refs = [ahead, ahead];
  // What B had signed stays on relays, and proves it.
  relays.states = [B, C].map((pubkey, place) =>
    sampleEvent({ kind: 30618, pubkey, created_at: 55_000 + place, tags: Object.entries(ahead) }),
  );
  // C's state is one second newer than B's and names the same commits, so the servers might seem
  // to follow the fork. B's signature must not be hidden by it.
  const kept = await readRefsToKeep(repo, latest, pool);
  expect(kept).toEqual([{ name: "refs/heads/dev", commitId: "3" }]);
});

test("whoever accepts an invitation moves no branch to that of their fork where git servers follow it already", async () => {
  const own = announcement(
    A,
    `M A 10 | m B 10 60000 | m C 51000 | clone ${urlsOf(A, ["one", "two"]).join(" ")}`,
  );
  const repo = repositoryOf(A, own, announcement(B, "M A 10 | m B 10"), announcement(C, ""));
  // Main at 4 is ahead of the signed 2, so it would pass for ordinary new commits if it weren't
  // for who signed it.
  const ofFork = { ...signed, "refs/heads/main": "4" };
  const state = sampleEvent({ kind: 30618, pubkey: C, created_at: 61_000, tags: Object.entries(ofFork) });
  servers.refs = [ofFork, ofFork];
  relays.states = [state];
  expect(await readRefsToKeep(repo, latest, pool)).toEqual([]);
});

// In each row B's own announcement differs from A's list about who leads or belongs. B is still on
// A's list, and that has to be enough for their merge to count.
test.each([
  [
    "leads on alone, and had followed the former lead only",
    "M D 10 20000 | M A 20000 | m A 10 | m B 10",
    [announcement(B, "M B 10 | m D 10 60000"), announcement(D, "M D 10 | m B 10 | m A 10")],
  ],
  [
    "had named nobody but the former lead, who deleted their copy",
    "M A 10 | m B 10 | m C 10",
    [announcement(B, "maintainers C B"), deletion(C, 60_000, ["a", `30617:${C}:docs`])],
  ],
  [
    "had followed somebody who deleted their copy",
    "M A 10 | m B 10 | m C 10",
    [announcement(B, "M C 10 | m B 10 | m A 10 defer"), deletion(C, 60_000, ["a", `30617:${C}:docs`])],
  ],
])("a merge stays of a colleague who %s", async (_, records, others) => {
  const own = announcement(A, `${records} | clone ${urlsOf(A, ["one"])[0]}`);
  const repo = repositoryOf(A, own, ...others);
  const stateOf = (pubkey: string, time: number, refs: SampleRefs) =>
    sampleEvent({ kind: 30618, pubkey, created_at: time, tags: Object.entries(refs) });
  servers.refs = [ahead];
  // B signed dev at 3 at 61,000, after the others' parts had ended at 60,000. C's older state has
  // only what the last state has, and must not pull dev back to 2.
  relays.states = [stateOf(B, 61_000, ahead), stateOf(C, 40_000, signed)];
  const kept = await readRefsToKeep(repo, latest, pool);
  expect(kept).toEqual([{ name: "refs/heads/dev", commitId: "3" }]);
});

test("no branch moves to the fork of somebody only invited when another one deletes theirs who was only invited too", async () => {
  const own = announcement(
    A,
    `M A 10 | m C 51000 | m D 51000 | clone ${urlsOf(A, ["one", "two"]).join(" ")}`,
  );
  const repo = repositoryOf(A, own, announcement(C, ""), deletion(D, 62_000, ["a", `30617:${D}:docs`]));
  const ofFork = { "refs/heads/main": "4" };
  relays.states = [sampleEvent({ kind: 30618, pubkey: C, created_at: 61_000, tags: Object.entries(ofFork) })];
  // Both servers agree on main at 4, and C signed it. D's deletion must not make that count, since
  // D was only invited and had no part in the branches.
  servers.refs = [ofFork, ofFork];
  expect(await readRefsToKeep(repo, latest, pool)).toEqual([]);
});
