/*
 * Feeds made-up CI events to findRepositoryCoordinators at a fixed time. One table checks which
 * coordinators are listed and in what order, the other whom maintainers ask for now or asked for
 * earlier. Each builder makes one event, so a case reads as who said what, and when.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { expect, it } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { findRepositoryCoordinators } from "./coordinator-state";

/**
 * Pubkeys of one repeated digit let the expectations name a coordinator by its first character:
 * "c" is loom and "d" is mill.
 */
const [ada, bob, loom, mill] = ["a", "b", "c", "d"].map((digit) => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
];
const tools = `30617:${ada}:tools` as const;
const toolsOfBob = `30617:${bob}:tools` as const;
/**
 * Two copies of one repository, opened under ada's. Both owners count as maintainers.
 */
const repository = { coordinates: [tools, toolsOfBob], selectedCoordinate: tools, maintainers: [ada, bob] };
const NOW = 2000;

const record = (kind: number, pubkey: string, created_at: number, lasts: number, ...tags: string[][]) =>
  sampleEvent({ kind, pubkey, created_at, tags: [...tags, ["expiration", `${created_at + lasts}`]] });
const runners = [
  ["W", "linux"],
  ["R", "linux:x64"],
];
/**
 * With the default time it expires at 1900 + 600 = 2500 and is live at 2000. Dated 1400 it expires
 * at 2000 exactly, which already counts as gone.
 */
const advertise = (who: string, at = 1900) =>
  record(19843, who, at, 600, ["M", "open"], ["X", "automatic"], ...runners);
const offer = (who: string, ...target: string[]) => record(19844, who, 1900, 600, target);
/**
 * Lasting 100, the claim ends at 2000 and is dropped; with no readiness list either, the
 * coordinator isn't listed.
 */
const act = (who: string, lasts = 600) =>
  record(39844, who, 1900, lasts, ["d", tools], ["a", tools], ["s", "acting"], ...runners);
/**
 * Kind 9843 asks for service and 9844 ends it. The copy may be another maintainer's address of the
 * same repository.
 */
const control = (
  kind: number,
  by: string,
  coordinator: string,
  created_at: number,
  id?: string,
  copy = tools,
) =>
  sampleEvent({
    kind,
    pubkey: by,
    created_at,
    tags: [
      ["a", copy],
      ["p", coordinator],
    ],
    ...(id && { id }),
  });

// An offer to an owner counts only for the owner of the selected copy, so one aimed at bob lists
// nothing here.
it.each<[string, NostrEvent[], string[]]>([
  [
    "those at work first",
    [advertise(loom), offer(loom, "a", tools), advertise(mill), act(mill)],
    ["d watching", "c ready"],
  ],
  ["one that serves all of the owner's", [advertise(loom), offer(loom, "p", ada)], ["c ready"]],
  ["none that has gone", [advertise(loom, 1400), offer(loom, "a", tools)], []],
  ["none that never spoke of the repository", [advertise(loom), offer(loom, "p", bob)], []],
  ["none whose claim has expired", [advertise(loom), act(loom, 100)], []],
])("lists %s", (_, events, expected) => {
  const { coordinators } = findRepositoryCoordinators(events, repository, NOW);
  expect(coordinators.map(({ pubkey, availability }) => `${pubkey[0]} ${availability}`)).toEqual(expected);
});

// A stop without an earlier request leaves both sets empty. At equal times the lower id counts as
// the newer event, so the request with the ones beats the stop with the twos.
it.each<[string, NostrEvent[], string[], string[]]>([
  ["a request", [control(9843, ada, loom, 10)], [loom], []],
  ["another maintainer's stop", [control(9843, ada, loom, 10), control(9844, bob, loom, 11)], [], [loom]],
  [
    "a stop under another address of the repository",
    [control(9843, ada, loom, 10), control(9844, bob, loom, 11, undefined, toolsOfBob)],
    [],
    [loom],
  ],
  ["only a stop", [control(9844, ada, loom, 10)], [], []],
  ["a stranger's request", [control(9843, mill, loom, 10)], [], []],
  [
    "two at once, by their ids",
    [control(9843, ada, loom, 10, "1".repeat(64)), control(9844, bob, loom, 10, "2".repeat(64))],
    [loom],
    [],
  ],
])("heeds %s", (_, events, current, previous) => {
  const found = findRepositoryCoordinators(events, repository, NOW);
  expect([...found.currentlyRequestedCoordinatorPubkeys]).toEqual(current);
  expect([...found.previouslyRequestedCoordinatorPubkeys]).toEqual(previous);
});
