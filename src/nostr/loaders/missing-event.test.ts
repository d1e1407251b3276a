/*
 * Checks how an event that isn't at hand is found through others that name it. The tests sign
 * statuses or receipts, missingEvent turns them into whereabouts, and the loader's finds show in
 * the shared store or among the tombstones. Relay lists and announcements lie on the common relay,
 * which is set as the fallback, while what is wanted lies on relays that only those lists or a
 * payment name.
 */
import "fake-indexeddb/auto";
import { beforeEach, expect, it, vi } from "vitest";
import { clearPrivateRegistry, markEventPrivate } from "@/device/private-repository-registry";
import { extraRelaysSetting } from "@/device/settings";
import { repoCoordinate } from "@/events/coordinates";
import { person } from "../../../world/people";
import { deletionTombstones, eventStore } from "../event-store";
import { startRelay, type TestRelay } from "../test-relays";
import { eventLoader } from "./event-loaders";
import { missingEvent } from "./missing-event";

// No test asks the relays that the product ships with.
vi.mock("@/device/built-in-services", async (original) => ({
  ...(await original<object>()),
  DEFAULT_LOOKUP_RELAYS: [],
}));

const [ada, ben, grace] = [person("ada"), person("ben"), person("grace")];
const dora = person("dora");
let common: TestRelay;
// A fresh relay for each test, so that what it holds and has heard belongs to that test alone.
beforeEach(async () => {
  common = await startRelay();
  extraRelaysSetting.next([common.url]);
});

const issueBy = (author: typeof ada, content: string) => author.sign({ kind: 1621, content });
/**
 * The relay hint stays empty, so it yields no relay to ask, and the tags passed in have to lead to
 * the issue.
 */
const about = (id: string, ...tags: string[][]) =>
  ada.sign({ kind: 1632, tags: [["e", id, "", "root"], ...tags] });

it("finds an issue that a status is about, on its author's relays or on those of the repository", async () => {
  const [theirs, ofRepository] = [issueBy(grace, "At home"), issueBy(ben, "In the repository")];
  const [home, garden] = [await startRelay(theirs), await startRelay(ofRepository)];
  common.relay.publish(grace.sign({ kind: 10002, tags: [["r", home.url]] }));
  const announcement = [
    ["d", "garden"],
    ["relays", garden.url],
  ];
  common.relay.publish(ada.sign({ kind: 30617, tags: announcement }));
  const closings = [
    about(theirs.id, ["p", grace.pubkey]),
    about(ofRepository.id, ["a", repoCoordinate(ada.pubkey, "garden")]),
  ];
  // Each look-up gets only its own status: the first has to go through grace's relay list, the
  // second through the announcement.
  for (const [i, { id }] of [theirs, ofRepository].entries())
    eventLoader(missingEvent(id, closings.slice(i, i + 1))).subscribe();
  const areFound = () => [theirs, ofRepository].every(({ id }) => eventStore.hasEvent(id));
  await expect.poll(areFound, { timeout: 12_000 }).toBe(true);
}, 15_000);

it("finds an issue that somebody paid for, though its author has other relays by now", async () => {
  const issue = issueBy(grace, "Before the move");
  const [garden, home] = [await startRelay(issue), await startRelay()];
  // Her list leads to an empty relay, so following the author alone finds nothing.
  common.relay.publish(grace.sign({ kind: 10002, tags: [["r", home.url]] }));
  const about = [
    ["e", issue.id],
    ["p", grace.pubkey],
  ];
  // Only the request inside the receipt names the relay that still has the issue.
  const request = ben.sign({ kind: 9734, tags: [...about, ["relays", garden.url]] });
  const receipt = dora.sign({ kind: 9735, tags: [...about, ["description", JSON.stringify(request)]] });
  eventLoader(missingEvent(issue.id, [receipt])).subscribe();
  await expect.poll(() => eventStore.hasEvent(issue.id), { timeout: 12_000 }).toBe(true);
}, 15_000);

it("finds an issue however many people and places some strangers name for it", async () => {
  const hidden = issueBy(dora, "Still here");
  const home = await startRelay(hidden);
  common.relay.publish(dora.sign({ kind: 10002, tags: [["r", home.url]] }));
  const foreign = Array.from({ length: 7 }, (_, i) => {
    // Two digits repeated 32 times make 64 hex digits, so these pass for public keys and can't be
    // dropped as malformed.
    const invented = Array.from({ length: 9 }, (_, j) => ["p", `${i}${j}`.repeat(32)]);
    return person(`stranger ${i}`).sign({ kind: 1632, tags: [["e", hidden.id, "", "root"], ...invented] });
  });
  // Coming last, dora is eighth when each author's first name is taken in turn, after seven
  // invented ones. With four people to a round she falls into the second, so one round isn't
  // enough.
  const closing = about(hidden.id, ["p", dora.pubkey]);
  eventLoader(missingEvent(hidden.id, [...foreign, closing])).subscribe();
  await expect.poll(() => eventStore.hasEvent(hidden.id), { timeout: 12_000 }).toBe(true);
}, 15_000);

it("learns where an issue was that its author has deleted it", async () => {
  const deleted = issueBy(ben, "Never mind");
  // The relay has the deletion but not the issue, so the request must ask for deletions of the id
  // too.
  const home = await startRelay(ben.sign({ kind: 5, tags: [["e", deleted.id]] }));
  common.relay.publish(ben.sign({ kind: 10002, tags: [["r", home.url]] }));
  eventLoader(missingEvent(deleted.id, [about(deleted.id, ["p", ben.pubkey])])).subscribe();
  await expect.poll(() => deletionTombstones.check(deleted), { timeout: 12_000 }).toBe(true);
}, 15_000);

it("asks nobody for what a private status is about while no private relay is known", async () => {
  const secret = issueBy(grace, "Secret");
  const closing = about(secret.id, ["p", grace.pubkey]);
  // This has to come before missingEvent, which reads the mark when it is called.
  markEventPrivate(closing);
  // Only once the look-up has completed does it mean anything that the relay heard nothing.
  await new Promise<void>((resolve) =>
    eventLoader(missingEvent(secret.id, [closing])).subscribe({ complete: resolve }),
  );
  expect(common.relay.heard(secret.id)).toBe(false);
  clearPrivateRegistry();
});
