// @vitest-environment jsdom
import "fake-indexeddb/auto";
import "@/nostr/test-bytes";
import { cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, it } from "vitest";
import { gitIndexRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { unixNow } from "@/lib/newest-first";
import { eventStore } from "@/nostr/event-store";
import { startRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { ciEventSink } from "../expired-ci-records";
import { useCoordinatorOverview } from "./use-coordinator-overview";

afterEach(cleanup);

const loom = person("loom");
/**
 * Taken once, so that all ages and expirations in the test are measured from the same moment.
 */
const now = unixNow();
const runners = [
  ["W", "linux"],
  ["R", "linux:x64"],
];

/**
 * Expires 600 seconds after it was made: an age of 1200 gives one that ended 600 seconds ago, an
 * age of 5 one that holds for another 595.
 */
function advertise(age: number) {
  const tags = [["M", "open"], ["X", "automatic"], ...runners, ["expiration", `${now - age + 600}`]];
  return loom.sign({ kind: 19843, created_at: now - age, tags });
}
/**
 * Lasts 900 seconds, longer than an advertisement. At an age of 700 the claim itself still holds
 * for 200 seconds, while at 3600 it ended long ago.
 */
function actFor(name: string, age: number) {
  const repository = `30617:${"a".repeat(64)}:${name}` as const;
  const tags = [
    ["d", repository],
    ["a", repository],
    ["s", "acting"],
    ...runners,
    ["expiration", `${now - age + 900}`],
  ];
  return loom.sign({ kind: 39844, created_at: now - age, tags });
}

it("remembers what a coordinator did before it went offline, as its own relays tell", async () => {
  const outbox = await startRelay(actFor("old", 3600), actFor("recent", 700));
  const relayList = loom.sign({ kind: 10002, tags: [["r", outbox.url]] });
  const index = await startRelay(advertise(1200), relayList);
  for (const setting of [gitIndexRelaysSetting, lookupRelaysSetting]) setting.next([index.url]);
  // Young enough to count as active, but seen only on the index relay, which is neither the
  // coordinator's outbox nor a repository's relay. It must therefore appear in neither list.
  ciEventSink.add(actFor("told elsewhere", 10), index.url);

  const { result } = renderHook(() => useCoordinatorOverview(loom.pubkey));
  const shown = () => {
    const { advertisement, activeStatuses = [], historicalStatuses = [], reading } = result.current ?? {};
    const names = [activeStatuses, historicalStatuses].map((statuses) =>
      statuses.map(({ selectedCoordinate }) => selectedCoordinate?.split(":")[2]),
    );
    return { isLive: advertisement?.isLive, names, reading };
  };
  // "recent" is listed as history although it hasn't expired, because the coordinator's
  // advertisement has.
  await expect.poll(shown).toEqual({ isLive: false, names: [[], ["recent", "old"]], reading: "read" });
  // Shows that the overview got the advertisement without the general event store holding it.
  expect(eventStore.getReplaceable(19843, loom.pubkey)).toBeUndefined();

  // A fresh advertisement alone moves "recent" to the active list; its claim wasn't published
  // again.
  index.relay.publish(advertise(5));
  await expect.poll(shown).toEqual({ isLive: true, names: [["recent"], ["old"]], reading: "read" });
});
