/*
 * Tests which relays, coordinates and events the registry calls private, and when its version
 * number moves. The registry is module state shared by all tests here: each starts by clearing it
 * and setting ada's account as the current one.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { sampleEvent } from "@/events/sample-event";
import { person } from "../../world/people";
import {
  addPrivateHintRelay,
  clearPrivateRegistry,
  getPrivateCoordinateRelays,
  getPrivateEventIds,
  isPrivateCoordinate,
  isPrivateEvent,
  isPrivateRelay,
  markEventPrivate,
  markPrivateCoordinate,
  privateRegistryVersion,
  registerPrivateAnnouncement,
  setPrivateCoordinateRelays,
  setPrivateListRelays,
  setPrivateRelayAccountContext,
} from "./private-repository-registry";

const ada = person("ada");
/**
 * Account type, key and session number: a call that carries them counts only while they match the
 * current context.
 */
const mine = ["account", ada.pubkey, 1] as const;

beforeEach(() => {
  // Coordinates stay private even after this, so each test needs coordinate names that no earlier
  // one has marked.
  clearPrivateRegistry();
  setPrivateRelayAccountContext(...mine);
});

test("a relay stays private while the list or a found repository vouches for it", () => {
  setPrivateListRelays(...mine, ["wss://Both.example/", "wss://listed.example"]);
  expect(addPrivateHintRelay(...mine, "wss://both.example")).toBe(true);
  // The answer names the relays that stopped being private. The emptied list drops both, but the
  // hint still holds both.example, so only listed.example is returned.
  expect(setPrivateListRelays(...mine, [])).toEqual(["wss://listed.example"]);
  expect(isPrivateRelay("wss://both.example/")).toBe(true);
  expect(isPrivateRelay("wss://listed.example")).toBe(false);
});

test("another session neither keeps nor adds relays", () => {
  setPrivateListRelays(...mine, ["wss://listed.example"]);
  // Same account and key, but session 2: the relays of session 1 go, and a late answer carrying
  // session 1 is turned away below.
  setPrivateRelayAccountContext("account", ada.pubkey, 2);
  expect(isPrivateRelay("wss://listed.example")).toBe(false);
  expect(addPrivateHintRelay(...mine, "wss://late.example")).toBe(false);
  expect(isPrivateRelay("wss://late.example")).toBe(false);
});

test("what belongs to a private repository is private, marked or not", () => {
  const coordinate = `30617:${ada.pubkey}:vault` as const;
  markPrivateCoordinate(coordinate);
  const issue = sampleEvent({ kind: 1621, tags: [["a", coordinate]] });
  const marked = sampleEvent({ kind: 1 });
  markEventPrivate(marked);
  // The issue and the two comments point at the coordinate or the marked event by tag. The last
  // two have no such tag and are recognised by their author and "d" tag, which together make up
  // the coordinate.
  const cases = [
    issue,
    marked,
    sampleEvent({ kind: 1111, tags: [["A", coordinate]] }),
    sampleEvent({ kind: 1111, tags: [["E", marked.id]] }),
    sampleEvent({ kind: 30618, pubkey: ada.pubkey, tags: [["d", "vault"]] }), // names branches and commits
    sampleEvent({ kind: 30617, pubkey: ada.pubkey, tags: [["d", "vault"]] }),
  ];
  // Comparing whole lists lets a failure show by position which case was not private.
  expect(cases.map(isPrivateEvent)).toEqual(cases.map(() => true));
  expect(
    isPrivateEvent(
      sampleEvent({
        kind: 30617,
        tags: [
          ["d", "new"],
          ["private", "true"],
        ],
      }),
    ),
  ).toBe(true);
  // The name "vault" alone is not enough: this event has another author than ada, so its
  // coordinate is a different one.
  expect(isPrivateEvent(sampleEvent({ kind: 30618, tags: [["d", "vault"]] }))).toBe(false);
  // Mentioning the owner of a private repository doesn't make an event private.
  expect(isPrivateEvent(sampleEvent({ kind: 1621, tags: [["p", ada.pubkey]] }))).toBe(false);
  // followed since before it became private: people must still be able to change that list
  expect(isPrivateEvent(sampleEvent({ kind: 10018, tags: [["a", coordinate]] }))).toBe(false);
});

test("an announcement registers only with a true signature and the relays it came from", () => {
  const announcement = ada.sign({ kind: 30617, tags: [["d", "garden"]] });
  const coordinate = `30617:${ada.pubkey}:garden` as const;
  // The trip through JSON drops symbol properties, where a checked signature is remembered, so the
  // changed copy can't pass on the original's check.
  const forged = JSON.parse(JSON.stringify({ ...announcement, content: "changed" }));
  expect(registerPrivateAnnouncement(forged, ["wss://a.example"])).toBe(false);
  expect(registerPrivateAnnouncement(announcement, [])).toBe(false);
  expect(isPrivateCoordinate(coordinate)).toBe(false);
  expect(registerPrivateAnnouncement(announcement, ["wss://a.example/"])).toBe(true);
  // A second registration adds its relay to those known, rather than replacing them.
  expect(registerPrivateAnnouncement(announcement, ["wss://b.example"])).toBe(true);
  expect(getPrivateCoordinateRelays(coordinate)).toEqual(["wss://a.example", "wss://b.example"]);

  // Registered twice, the announcement is listed once; the events marked in the test before went
  // with the clearing.
  expect(getPrivateEventIds()).toEqual([announcement.id]);
  clearPrivateRegistry();
  expect(isPrivateCoordinate(coordinate)).toBe(true); // for the whole run, whoever signs in next
  expect(getPrivateCoordinateRelays(coordinate)).toBeUndefined();
});

test("the version tells of each change, and of a thousand events once", () => {
  vi.useFakeTimers();
  // Counts how far the version moves through one change. Running the timers lets a delayed,
  // gathered update arrive before the second reading, so a thousand marks show up as 1.
  const versionsOf = (change: () => void) => {
    const before = privateRegistryVersion.value;
    change();
    vi.runAllTimers();
    return privateRegistryVersion.value - before;
  };
  for (const change of [
    () => setPrivateListRelays(...mine, ["wss://new.example"]),
    () => markPrivateCoordinate("30617:x:new"),
    () => setPrivateCoordinateRelays(["30617:x:new"], ["wss://new.example"]),
    () => {
      for (let i = 0; i < 1000; i++) markEventPrivate({ id: `${i}` });
    },
  ]) {
    expect(versionsOf(change)).toBe(1);
    // The same change again brings nothing new, so the version must stand still.
    expect(versionsOf(change)).toBe(0);
  }
  expect(versionsOf(() => addPrivateHintRelay(...mine, "wss://new.example"))).toBe(0); // private before and after
  vi.useRealTimers();
});
