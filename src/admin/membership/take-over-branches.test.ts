import "fake-indexeddb/auto";
import { npubEncode } from "nostr-tools/nip19";
import { expect, test, vi } from "vitest";
import { A, announcement, B, C, D, repositoryOf } from "@/events/authority/test-announcements";
import { repoCoordinate } from "@/events/coordinates";
import { RepositoryStateFactory } from "@/events/repository/state-event";
import { sampleEvent } from "@/events/sample-event";
import { openSampleServers, sampleServers } from "@/git/pool/sample-servers";
import { findUnmovedBranches, readRefsAfterMove } from "@/git/push/refs-on-servers";
import { isNewerEvent, unixNow } from "@/lib/newest-first";
import type { RefName } from "@/lib/ref-name";
import type { RelayGroupId } from "@/nostr/outbox/relay-group-id";
import { person } from "../../../world/people";
import { branchesToSign, findBranchesOfJoining, takeOverBranches } from "./take-over-branches";

const [ada, ben] = [person("ada"), person("ben")];
const ofAda = repoCoordinate(ada.pubkey, "docs");
const ofBen = repoCoordinate(ben.pubkey, "docs");

test.each([
  ["the branches of a private repository stay with it, whatever copy who joins has elsewhere", true, [ofAda]],
  ["the own git server of who joins hears of the branches as well", false, [ofAda, ofBen]],
])("%s", async (_, isPrivate, expected) => {
  const repo = { identifier: "docs", selectedCoordinate: ofAda, isPrivate };
  const published: RelayGroupId[] = [];
  await takeOverBranches(repo, { state: undefined, elsewhere: [], rival: undefined })({
    self: ben.pubkey,
    sign: async (template) => ben.sign(template),
    publish: async (_event, groups = []) => void published.push(...groups),
  });
  expect(published.filter((group) => group.startsWith("30617:"))).toEqual(expected);
});

test("what a colleague pushes meanwhile counts for more, though their clock is ten minutes slow", async () => {
  const [before, pushed] = await Promise.all(
    [3600, 600].map(async (age) => {
      const draft = RepositoryStateFactory.create("docs", String(age).padStart(40, "0"));
      return ada.sign(await draft.created(unixNow() - age));
    }),
  );
  if (!before || !pushed) throw new Error("nothing was signed");
  const repo = { identifier: "docs", selectedCoordinate: ofAda, isPrivate: false };
  await takeOverBranches(repo, { state: before, elsewhere: [], rival: undefined })({
    self: ben.pubkey,
    sign: async (template) => ben.sign(template),
    publish: async (event) => {
      expect(isNewerEvent(event, before)).toBe(true);
      expect(isNewerEvent(pushed, event)).toBe(true);
    },
  });
  expect.assertions(2);
});

test.each([
  ["whoever signs the same as a colleague leaves them a date that no clock shows", [], false],
  ["what was pushed since has to outdo it", [{ name: "refs/heads/topic", commitId: "2" } as const], true],
])("%s", async (_, elsewhere, isOutdone) => {
  const draft = RepositoryStateFactory.create("docs", "1".repeat(40));
  const ahead = await ada.sign(await draft.created(4_000_000_000));
  const repo = { identifier: "docs", selectedCoordinate: ofAda, isPrivate: false };
  await takeOverBranches(repo, { state: ahead, elsewhere, rival: ahead })({
    self: ben.pubkey,
    sign: async (template) => ben.sign(template),
    publish: async (event) => expect(isNewerEvent(event, ahead)).toBe(isOutdone),
  });
  expect.assertions(1);
});

vi.mock("@/git/push/push-ref-update", () => import("@/git/pool/sample-servers"));

test("before a new announcement, which git servers judge the branches by, what a colleague had merged who is gone is signed", async () => {
  const latest = sampleEvent({ kind: 30618, created_at: 50_000, tags: [["refs/heads/main", "1"]] });
  const server = `https://one.example/${ada.npub}/docs.git`;
  const repo = {
    ...repositoryOf(
      A,
      announcement(A, "M A 10 | m B 10 20 | m C 10 60000"),
      announcement(B, "M A 10 | m B 10"),
    ),
    cloneUrls: [server],
    graspCloneUrls: [server],
  };
  const refsAt = () => ({ "refs/heads/main": "2" });
  const openServers = openSampleServers({ refsAt, historyOf: () => ["2", "1"] });
  const { kept } = await readRefsAfterMove(repo, latest, [server], openServers);
  const elsewhere = [{ name: "refs/heads/main", commitId: "2" }];
  expect(branchesToSign({ self: A, before: repo, after: repo, states: [latest] }, kept)).toMatchObject({
    elsewhere,
  });
});

test.each([
  ["a colleague's push is signed before a new git server comes, in case they go next", A, ["two"], true],
  ["but for nothing else", A, [], false],
  ["nor by the one who pushed", B, ["two"], false],
  ["nor by who merely joins with a git server of their own", C, ["two"], false],
])("%s", (_, self, coming, isToSign) => {
  const repo = {
    ...repositoryOf(A, announcement(A, "M A 10")),
    confirmedMaintainers: [A, B],
    cloneUrls: ["one"],
  };
  const latest = sampleEvent({ kind: 30618, pubkey: B });
  const after = { ...repo, cloneUrls: ["one", ...coming] };
  const branches = branchesToSign({ self, before: repo, after, states: [latest] });
  expect(branches?.state).toBe(isToSign ? latest : undefined);
});

test("who belongs here only through a colleague keeps on their own git server what others merged, which follows their list alone", () => {
  const repo = repositoryOf(
    A,
    announcement(A, "M A | m D 10 | m B 0 50"),
    announcement(B, "maintainers B A"),
    announcement(D, "M A 10 | m D 10 | m B"),
  );
  const merged = sampleEvent({ kind: 30618, pubkey: A });
  expect(repo.confirmedMaintainers).toContain(B);
  const change = { before: repo, after: repo, states: [merged] };
  expect(branchesToSign({ ...change, self: B })?.state).toBe(merged);
  expect(branchesToSign({ ...change, self: D })).toBeUndefined();
});

test("what only the git server of who joins has comes along, under another name where the repository has its own", async () => {
  const ofBen = `https://b.example/${npubEncode(B)}/docs.git`;
  const own = announcement(B, `M A | m B | clone ${ofBen}`);
  const openServers = openSampleServers({
    refsAt: () => ({ "refs/heads/main": "2" }),
    hasCommit: (url) => url === ofBen,
  });
  const broughtBeside = (name: RefName) =>
    findBranchesOfJoining(
      { view: repositoryOf(A, announcement(A, "M A")), announcements: [own], states: [] },
      repositoryOf(A, announcement(A, "M A | m B"), own),
      [{ name, commitId: "1" }],
      openServers,
    );
  expect(await broughtBeside("refs/heads/dev")).toEqual([{ name: "refs/heads/main", commitId: "2" }]);
  expect(await broughtBeside("refs/heads/main")).toEqual([{ name: "refs/heads/main-2", commitId: "2" }]);
});

test.each([
  ["a merge that no git server took leaves its branch where it was", false],
  ["a push that arrived after the page had missed it isn't taken back", true],
])("%s", async (_, hasArrived) => {
  const [before, pushed] = ["1".repeat(40), "2".repeat(40)] as const;
  const lost = { commitId: before, signed: { commitId: pushed }, source: "git", isSubstitute: true } as const;
  const pool = Object.assign(sampleServers({ hasCommit: () => hasArrived }, ["one"]), {
    getState: () => ({ authoritativeRefs: new Map([["refs/heads/main", lost]]) }) as never,
  });
  const unmoved = hasArrived ? [] : [{ name: "refs/heads/main", commitId: before }];
  expect(await findUnmovedBranches(pool)).toEqual(unmoved);
});
