import { npubEncode } from "nostr-tools/nip19";
import type { NostrEvent } from "nostr-tools/pure";
import { expect, test } from "vitest";
import { A, announcement, B, C, D, deletion, repositoryOf } from "@/events/authority/test-announcements";
import { sampleEvent } from "@/events/sample-event";
import { isRefName } from "@/lib/ref-name";
import { findRefsOnlyAt, findRefsToKeep, mayLackBranches } from "./standing-branches";
import { getStateRefs, RepositoryStateFactory } from "./state-event";

type Refs = Record<string, string>;
const signed = (created_at: number, refs: Refs) =>
  sampleEvent({ kind: 30618, created_at, tags: [["d", "docs"], ...Object.entries(refs)] });
const servedRefs = (refs: Refs) =>
  new Map(
    Object.entries(refs).flatMap(([name, commitId]) => (isRefName(name) ? [[name, { commitId }]] : [])),
  );
const latest = signed(50_000, { "refs/heads/main": "1", "refs/heads/dev": "2" });

test.each([
  ["nobody has left", announcement(B, "M A 10 | m B 10"), false],
  ["a colleague left long before", announcement(B, "M A 10 | m B 10 20000"), false],
  ["a colleague has left since", announcement(B, "M A 10 | m B 10 60000"), true],
  ["a colleague began to lead, and goes on alone", announcement(B, "m B 10 20000 | M B 20000"), true],
  ["a colleague was gone for a while", announcement(B, "M A 10 | m B 10 60000 70000"), true],
  ["a colleague deleted their copy", deletion(B, 60_000, ["a", `30617:${B}:docs`]), true],
  ["a stranger deleted theirs", deletion(C, 60_000, ["a", `30617:${C}:docs`]), false],
  ["a colleague has come since", announcement(B, "M A 50010 | m B 10"), false],
  ["who signed last had come just then", announcement(B, "M A 50010 | m B 10"), true, B],
])("the latest state may lack what others pushed: %s", (_, event, expected, pubkey = A) => {
  const repo = repositoryOf(A, announcement(A, "M A 10 | m B 10"), event);
  expect(mayLackBranches(repo, { ...latest, pubkey })).toBe(expected);
});

const signedBy = (ofTeam: NostrEvent[]) => ({ ofTeam, ofInvited: [], leftAt: () => undefined });
const atOnce = signed(50_000, { "refs/tags/v0": "9" });
const later = signed(60_000, { "refs/tags/v1": "7" });
const pushed = { "refs/heads/main": "1", "refs/heads/dev": "3", "refs/tags/v2": "4" };
test.each<[what: string, servers: (Refs | undefined)[], kept: Refs]>([
  ["what the only server has", [pushed], pushed],
  [
    "though one of three sleeps, one misses a push, and one is new",
    [pushed, pushed, undefined, latestRefs(), {}],
    pushed,
  ],
  [
    "but nothing that a server has made up",
    [latestRefs(), { ...latestRefs(), "refs/heads/evil": "6" }],
    latestRefs(),
  ],
  [
    "though only one server has what a colleague had signed",
    [latestRefs(), { ...latestRefs(), "refs/tags/v1": "7" }],
    { ...latestRefs(), "refs/tags/v1": "7" },
  ],
  [
    "also of the same second, in which neither knew of the other",
    [latestRefs(), { ...latestRefs(), "refs/tags/v0": "9" }],
    { ...latestRefs(), "refs/tags/v0": "9" },
  ],
  ["nor what isn’t a branch or tag", [{ ...latestRefs(), "refs/pull/1": "5" }], latestRefs()],
])("the next state keeps what somebody gone had pushed: %s", async (_, servers, kept) => {
  const copies = servers.map((refs, place) => ({
    cloneUrl: `https://${place}.example/${npubEncode(A)}/docs.git`,
    refs: refs && servedRefs(refs),
    isOfLead: false,
  }));
  const elsewhere = findRefsToKeep(latest, copies, signedBy([atOnce, later]));
  const next = await RepositoryStateFactory.takeOver("docs", latest, elsewhere, []);
  const refs = getStateRefs(sampleEvent(next)).map(({ name, commitId }) => [name, commitId]);
  expect(Object.fromEntries(refs)).toEqual(kept);
});

test("what somebody gone had pushed is kept though the copies of who came since lack it, but nothing that these bring along", () => {
  const copy = (owner: string, refs: Refs) => ({
    cloneUrl: `https://one.example/${npubEncode(owner)}/docs.git`,
    refs: servedRefs({ ...latestRefs(), ...refs }),
    isOfLead: owner === A,
  });
  const before = { "refs/heads/dev": "0" }; // they had been here once
  const copies = [copy(A, pushed), copy(B, { ...before, "refs/heads/mine": "8" }), copy(C, before)];
  const kept = findRefsToKeep(latest, copies, signedBy([])).map(({ name, commitId }) => [name, commitId]);
  expect(kept).toEqual([
    ["refs/heads/dev", "3"],
    ["refs/tags/v2", "4"],
  ]);
});

test.each<[what: string, served: Record<string, Refs | undefined>, lead: string, lost: string[]]>([
  ["no colleague’s server has one", { a: latestRefs(), b: { "refs/heads/main": "1" }, c: {} }, "B", ["dev"]],
  ["a colleague’s server has all", { a: latestRefs(), b: latestRefs(), c: {} }, "B", []],
  [
    "one who stays alone would lack one",
    { a: latestRefs(), b: latestRefs(), c: { "refs/heads/main": "1" } },
    "A",
    ["dev"],
  ],
  ["all name the server that has them", { shared: latestRefs(), b: {}, c: {} }, "A", []],
  ["only a moderator’s server lacks them", { a: latestRefs(), b: latestRefs(), d: {} }, "A", []],
  ["nobody knows yet what a server has", { a: latestRefs(), b: undefined }, "A", []],
  ["no server answers", { a: {}, b: {} }, "A", []],
])("whoever deletes their copy takes branches along: %s", (_, served, lead, lost) => {
  const urlOf = (place: string) => `https://git.example/${place}.git`;
  const copies = Object.entries({ a: A, b: B, c: C, d: D }).map(([person, pubkey]) => {
    const places = Object.keys(served).filter((place) => [person, "shared"].includes(place));
    const roles = `M ${lead} 10 | m A 10 | m B 10 | m C 10 | o D 10`;
    return announcement(pubkey, `${roles} | ${["clone", ...places.map(urlOf)].join(" ")}`);
  });
  const refsAt = (cloneUrl: string) => {
    const refs = Object.entries(served).find(([place]) => urlOf(place) === cloneUrl)?.[1];
    return refs && servedRefs(refs);
  };
  const found = findRefsOnlyAt(A, latest, repositoryOf(A, ...copies), refsAt);
  expect(found).toEqual(lost.map((name) => `refs/heads/${name}`));
});

function latestRefs(): Refs {
  return Object.fromEntries(latest.tags.slice(1));
}
