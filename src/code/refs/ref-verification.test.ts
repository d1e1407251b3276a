/*
 * Checks which status a ref gets when its shown commit is held against a signed state and against
 * what git servers report, and which source a ref can be shown from. Small builders make state
 * events, refs and servers around commit A, so a table row spells out little more than what
 * departs from that. The servers' verdicts are handed in ready-made: the tests cover how verdicts
 * are used, not how they come about. The relay events made midway serve both the single-server
 * table and the test of the views.
 */
import { expect, it } from "vitest";
import { RepositoryState } from "@/events/repository/state-event";
import { sampleEvent } from "@/events/sample-event";
import type { CloneUrlState, ServerRefStatus } from "@/git/pool/clone-url-tracker";
import { sampleInfoRefs } from "@/git/wire/sample-info-refs";
import { branchRef } from "@/lib/ref-name";
import type { RefListItem } from "./ref-list";
import {
  previousStateEvent,
  sourceWithRef,
  verifyRefAgainstState,
  verifyRefOnServer,
  verifyRefs,
} from "./ref-verification";

const [A, B, C, TAG] = ["a", "b", "c", "d"].map((digit) => digit.repeat(40)) as [
  string,
  string,
  string,
  string,
];
const MAIN = branchRef("main");

/**
 * The id comes after the spread so that it replaces the sample's own. previousStateEvent skips an
 * event that has the current state's id, so states meant to be different need different ids.
 */
const state = (commit: string, created_at = 1000, id = "5".repeat(64)) =>
  new RepositoryState({
    ...sampleEvent({
      kind: 30618,
      created_at,
      tags: [
        ["d", "garden"],
        [MAIN, commit],
        ["HEAD", `ref: ${MAIN}`],
      ],
    }),
    id,
  });
/**
 * The signed commit stays A whatever hash is passed, so main(B) is a ref shown at B while A is
 * signed.
 */
const main = (hash: string, more: Partial<RefListItem> = {}): RefListItem => ({
  name: "main",
  linkName: "main",
  signed: { commitId: A },
  hash,
  isBranch: true,
  isTag: false,
  isDefault: false,
  ...more,
});
/**
 * Without a commit there are no infoRefs, and without a verdict refStatus is empty, because new
 * Map(undefined) holds nothing.
 */
const server = (url: string, commit?: string, verdict?: ServerRefStatus): CloneUrlState => ({
  url,
  status: "ok",
  usesProxy: false,
  refStatus: new Map(verdict && [[MAIN, verdict]]),
  ...(commit && { infoRefs: sampleInfoRefs({ [MAIN]: commit }) }),
});
/**
 * Even a server with the verdict "behind" has commit A here: verifyRefAgainstState goes by the
 * verdict and doesn't compare the server's commit itself.
 */
const servers = (...verdicts: (ServerRefStatus | undefined)[]) =>
  new Map(verdicts.map((verdict, i) => [`https://${i}.example`, server(`https://${i}.example`, A, verdict)]));

// Except for the last, the rows follow the order of the checks. With B shown and A signed the
// answer is state-behind although the second server is behind, since that check returns before the
// servers are looked at. The verdicts "error" and "unknown" don't count as a difference.
it.each<
  [string, RefListItem, RepositoryState | null | undefined, boolean, ReturnType<typeof servers>, string]
>([
  ["nobody knows the state yet", main(A), undefined, true, servers("match"), "loading"],
  ["relays are still being asked", main(A), state(A), false, servers("match"), "loading"],
  ["there is none", main(A), null, true, servers("match"), "no-state"],
  ["the state doesn't name it", main(A, { signed: undefined }), state(A), true, servers(), "git-server-only"],
  ["newer commits are shown", main(B), state(A), true, servers("match", "behind"), "state-behind"],
  ["one server differs", main(A), state(A), true, servers("match", "behind"), "mismatch"],
  ["no server differs", main(A), state(A), true, servers("match", "error", "unknown"), "verified"],
  [
    "nobody has read the signed tag",
    main(TAG, { signed: { commitId: TAG, tagId: TAG, isUnread: true } }),
    state(TAG),
    true,
    servers("connected"),
    "loading",
  ],
])("a ref held against the signed state: %s", (_, ref, repoState, isRead, urls, status) => {
  expect(
    verifyRefAgainstState(ref, { repoState, stateReading: isRead ? "read" : "loading" }, urls).status,
  ).toBe(status);
});

const older = state(B, 900, "6".repeat(64)).event;
const oldest = state(C, 800, "7".repeat(64)).event;
/**
 * The current state is among them, and the event from 800 stands before the one from 900, so
 * previousStateEvent has to skip the first by its id and then replace the second with the third.
 */
const relays = new Map([
  ["wss://a", state(A).event],
  ["wss://b", oldest],
  ["wss://c", older],
]);

// In the last two rows just the commit differs. B is what the state from 900 named, so it is
// old-state; C was named in 800, and since the directly previous state is the one compared, it is
// a mismatch.
it.each<[string, CloneUrlState, boolean, string]>([
  ["lacks the ref", server("x"), false, "not-on-server"],
  ["has it, while relays are asked", server("x", A), false, "loading"],
  ["matches", server("x", C, "match"), true, "verified"],
  ["has the signed tag, which nobody has read", server("x", A, "connected"), true, "loading"],
  ["has what the state before named", server("x", B, "behind"), true, "old-state"],
  ["has what a still older state named", server("x", C, "behind"), true, "mismatch"],
])("a ref held against one server that %s", (_, url, isRead, status) => {
  const signed = {
    repoState: state(A),
    stateReading: isRead ? "read" : "loading",
    relayStateMap: relays,
  } as const;
  expect(verifyRefOnServer(main(A), "https://x", url, signed).status).toBe(status);
});

it("takes the larger id as the older of two equally old states", () => {
  // These states and the current one are all from 1000, so the ids decide. The current id is made
  // of fives: the id of ones counts as newer than that and drops out, which leaves the id of
  // nines.
  const [smaller, larger] = ["1", "9"].map((digit) => state(B, 1000, digit.repeat(64)).event);
  const map = (...events: (typeof older | undefined)[]) =>
    new Map(events.flatMap((event, i) => (event ? [[String(i), event] as const] : [])));
  expect(previousStateEvent(map(smaller, larger), state(A))).toBe(larger);
});

it("tells what each view shows", () => {
  const signed = { repoState: state(A), stateReading: "read", relayStateMap: relays } as const;
  const urls = new Map([["https://0.example", server("https://0.example", B, "behind")]]);
  const effectiveRefs = new Map([
    [MAIN, { commitId: B, source: "git" as const, sourceUrl: "https://0.example" }],
  ]);
  // No server is listed under "default", so that view goes through verifyRefAgainstState, where B
  // against the signed A gives state-behind. The URL finds a server with infoRefs and goes through
  // verifyRefOnServer, where B matches the state from 900.
  const view = (viewSource: string) =>
    verifyRefs([main(B)], signed, { viewSource, effectiveRefs, winnerUrl: undefined, servers: urls })[0];
  expect(view("default")).toMatchObject({
    hash: B,
    status: "state-behind",
    effectiveSource: "https://0.example",
  });
  expect(view("https://0.example")).toMatchObject({
    status: "old-state",
    effectiveSource: "https://0.example",
  });
});

// Three conditions lead to "nostr": no server has the ref, a server is chosen rather than the
// default view, and the ref is signed. The first, third and fourth rows each break one of them.
it.each([
  ["another server has it", A, true, "https://1.example", "default"],
  ["only the state names it", undefined, true, "https://1.example", "nostr"],
  ["only the state names it, which is shown", undefined, true, "default", "default"],
  ["nobody has it", undefined, false, "https://1.example", "default"],
])("finds the source of a ref that the chosen server lacks: %s", (_, commit, isSigned, chosen, source) => {
  const urls = new Map([["https://0.example", server("https://0.example", commit)]]);
  const ref = isSigned ? main(A) : main(A, { signed: undefined });
  expect(sourceWithRef(ref, chosen, urls)).toBe(source);
});
