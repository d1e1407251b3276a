/*
 * Checks the two pure counting functions on sample events, without the event store or React. Each
 * test mixes input that counts with input that must not, and compares the whole result, order
 * included.
 */
import { expect, test } from "vitest";
import { person } from "../../../world/people";
import { sampleZapReceipt } from "../../events/discussion/sample-zap";
import { sampleEvent } from "../../events/sample-event";
import { countStars, sumZaps } from "./social-counts";

const [ada, ben, chioma] = [person("ada"), person("ben"), person("chioma")].map(({ pubkey }) => pubkey);

test("a star counts once for each person, by the announcement's id or its coordinate", () => {
  // Same identifier, different authors: two coordinates for one repository.
  const announce = (pubkey = "") => sampleEvent({ kind: 30617, pubkey, tags: [["d", "hedgerow"]] });
  const announcements = [announce(ada), announce(ben)];
  const react = (pubkey = "", tags: string[][] = [], content = "+") =>
    sampleEvent({ kind: 7, pubkey, tags, content });
  const byId = ["e", announcements[0]?.id ?? ""];
  const byCoordinate = ["a", `30617:${ben}:hedgerow`];
  // Two events from one person, the first naming ada's announcement by id and the second ben's by
  // coordinate.
  const fromTwoDevices = [react(chioma, [byId]), react(chioma, [byCoordinate])];
  // The first three count. The next two aren't "+", and the last names another repository.
  const reactions = [
    ...fromTwoDevices,
    react(ada, [byCoordinate]),
    react(ben, [byId], "-"),
    react(ben, [byId], "🎉"),
    react(ben, [["a", `30617:${ben}:another`]]),
  ];
  expect(countStars(announcements, reactions, chioma)).toEqual({
    count: 2,
    isStarred: true,
    myStarEvents: fromTwoDevices,
    stargazers: [chioma, ada],
  });
  expect(countStars(announcements, reactions, ben)).toMatchObject({ isStarred: false });
});

test("zaps are summed by sender, and fractions of a sat add nothing", () => {
  const target = { id: "1".repeat(64), pubkey: ada ?? "" };
  const zap = (name: string, millisats: number) =>
    sampleZapReceipt({ sender: person(name).secretKey, target, millisats });
  // For ben 21 + 40 = 61, as 40,500 millisats give 40 sats; ada's 999 give 0, so she isn't listed.
  expect(sumZaps([zap("ben", 21_000), zap("chioma", 50_000), zap("ben", 40_500), zap("ada", 999)])).toEqual({
    totalSats: 111,
    zappers: [
      { pubkey: ben, totalSats: 61 },
      { pubkey: chioma, totalSats: 50 },
    ],
  });
});
