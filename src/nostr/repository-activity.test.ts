/*
 * Runs the repository subscriptions against relays started in each test, while the device's cache
 * answers through a wrapper that can be slowed or left silent. A test signs its events, puts them
 * on relays, subscribes and then polls. It looks either at the shared event store, where items and
 * all else that is found end up, or at the ids the subscription emits, which are about what
 * happened to items. Nothing here empties the store between tests, so each test signs events of
 * its own.
 */
import { RelayProgress } from "./subscriptions/relay-progress";
import "fake-indexeddb/auto";
import { BehaviorSubject, merge, of } from "rxjs";
import { afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import type * as LocalEventCache from "@/device/local-event-cache";
import { addEventsToLocalCache } from "@/device/local-event-cache";
import { relayCurationModeSetting } from "@/device/settings";
import { type RepoCoordinate, repoCoordinate } from "@/events/coordinates";
import { hurryTimers } from "@/lib/test-clock";
import { person } from "../../world/people";
import { loadCompiledSignatureCheck } from "./compiled-signature-check";
import { eventStore } from "./event-store";
import { subscribeRepoActivity, subscribeRepoItems } from "./repository-activity";
import { addRelayUrlsToGroup, createRelayGroup } from "./repository-relay-group";
import { startRelay } from "./test-relays";

/**
 * Hoisted because the mock's factory runs before the imports. Nothing resets these between tests,
 * so a test that changes one puts it back.
 */
const device = vi.hoisted(() => ({ delay: 0, tellsOfItems: true }));
vi.mock("@/device/local-event-cache", async (importOriginal) => {
  const original = await importOriginal<typeof LocalEventCache>();
  const localCacheRequest: typeof original.localCacheRequest = async (filters) => {
    await new Promise((resolve) => setTimeout(resolve, device.delay));
    // A promise that never settles stands for a busy device: queries by item hang, while those by
    // repository are still answered.
    if (!device.tellsOfItems && filters.some((filter) => filter["#e"])) return new Promise(() => {});
    return original.localCacheRequest(filters);
  };
  return { ...original, localCacheRequest };
});

const [ada, ben, cleo] = [person("ada"), person("ben"), person("cleo")];
const garden = repoCoordinate(ada.pubkey, "garden");
const fork = repoCoordinate(ben.pubkey, "garden");
/**
 * Gives each issue its own second, 1_000_000, then 1_000_001 and so on, so that two issues of one
 * repository don't get the same id.
 */
let serial = 0;
const issue = (coordinate: string, marker?: string) =>
  cleo.sign({
    kind: 1621,
    created_at: 1_000_000 + serial++,
    tags: [["a", coordinate, ...(marker ? ["", marker] : [])]],
  });
const close = (item: { id: string }) => ada.sign({ kind: 1632, tags: [["e", item.id, "", "root"]] });

let stop = () => {};
function open(coordinates: BehaviorSubject<RepoCoordinate[]>, ...relayUrls: string[]) {
  const group = createRelayGroup(relayUrls);
  const seen: string[] = [];
  const following = subscribeRepoItems(coordinates, group).subscribe(({ id }) => {
    // Items themselves aren't expected in this list; tests look for those in the event store.
    if (!seen.includes(id)) seen.push(id); // the device's copy and the relay's may both come
  });
  stop = () => following.unsubscribe();
  return { group, seen };
}
beforeAll(loadCompiledSignatureCheck);
// The mode is read once, when the subscription is made, so it has to be set before that.
beforeEach(() => relayCurationModeSetting.next("repo"));
afterEach(() => stop());

it("finds the items of a repository and what happened to them, also on relays that join later", async () => {
  hurryTimers();
  const [known, mentioned] = [issue(garden), issue(garden, "mention")];
  const closing = close(known);
  const deletion = ada.sign({ kind: 5, tags: [["e", closing.id]] });
  const [first, second] = [await startRelay(known, mentioned), await startRelay(closing)];
  // JSON.parse returns any, which lets an event without id or signature past the types. The valid
  // ones behind it must still get through.
  first.relay.conduct.alterAnswer = (events) => [JSON.parse('{ "kind": 1621 }'), ...events];
  const { group, seen } = open(new BehaviorSubject([garden]), first.url);
  // Waiting for the real issue first gives the next check its meaning: before any answer, the
  // mention would be absent anyway.
  await expect.poll(() => eventStore.hasEvent(known.id)).toBe(true);
  expect(eventStore.hasEvent(mentioned.id)).toBe(false);

  // The closing is only on this second relay, so it can be found only if joining relays are asked
  // about items already known.
  addRelayUrlsToGroup(group, [second.url]);
  await expect.poll(() => seen).toEqual([closing.id]);
  second.relay.stored.keepDeleted = true;
  second.relay.stored.add(deletion);
  await expect.poll(() => eventStore.hasEvent(closing.id)).toBe(false);
});

it("asks a relay once for what was said about an item, however many follow it there", async () => {
  const item = issue(garden);
  const relay = await startRelay(item, close(item));
  const group = () => createRelayGroup([relay.url]);
  // The first coordinate that a subscription meets picks its activity feed: garden for one, the
  // fork for the other. Even so, the relay may get just one read for the item.
  const following = merge(
    subscribeRepoItems(of([garden]), group()),
    subscribeRepoItems(of([fork], [fork, garden]), group()), // members become known one after another
  ).subscribe();
  stop = () => following.unsubscribe();
  const reads = () => relay.requests().filter(([read]) => read?.["#e"]?.includes(item.id) && !read.limit);
  await expect.poll(() => reads().length).toBeGreaterThan(0);
  // A second read might follow the first a little later; without this pause the count could be
  // taken too early.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(reads()).toHaveLength(1);
});

it("shows all older issues of a maintainer who was found while the relay was away", async () => {
  hurryTimers();
  const [ours, theirs] = [issue(garden), issue(fork)];
  const relay = await startRelay(ours, theirs);
  const coordinates = new BehaviorSubject([garden]);
  open(coordinates, relay.url);
  await expect.poll(() => eventStore.hasEvent(ours.id)).toBe(true);
  relay.relay.down = true;
  relay.relay.dropConnections();
  // Lets the lost connection be noticed, so that the fork is added while there is no relay to ask.
  await new Promise((resolve) => setTimeout(resolve, 50));
  coordinates.next([garden, fork]);
  // Newer than the fork's issue. After reconnecting, both what was published in the gap and the
  // fork's whole past have to be fetched.
  const missed = issue(garden);
  relay.relay.stored.add(missed);
  relay.relay.down = false;
  const both = () => [missed, theirs].every(({ id }) => eventStore.hasEvent(id));
  await expect.poll(both).toBe(true);
});

it("finds all items and all that was said about them, though the relay gives them out in pages", async () => {
  const items = Array.from({ length: 520 }, () => issue(garden));
  // The 600 closings fall on the first 150 items, four on each; the other 370 items have none.
  const closings = Array.from({ length: 600 }, (_, i) =>
    ada.sign({ kind: 1632, created_at: 2_000_000 + i, tags: [["e", items[i % 150]?.id ?? "", "", "root"]] }),
  );
  const relay = await startRelay(...items, ...closings);
  // With 100 events to an answer, the 520 items alone take at least six pages.
  relay.relay.conduct.maxPage = 100;
  const { seen } = open(new BehaviorSubject([garden]), relay.url);
  const missing = () => [...items, ...closings].filter(({ id }) => !eventStore.hasEvent(id)).length;
  // Shorter than the limit of the whole test, so that a failure reports how many events are
  // missing.
  await expect.poll(missing, { timeout: 15_000 }).toBe(0);
  expect(seen.length).toBe(closings.length);
}, 20_000);

const sameSecond = 3_000_000;
/**
 * The content differs, so these are 40 distinct events, but their time is the same: paging by time
 * can't get past them.
 */
const flood = (kind: number, ...tag: string[]) =>
  Array.from({ length: 40 }, (_, i) =>
    person("mallory").sign({ kind, created_at: sameSecond, tags: [tag], content: `${i}` }),
  );

it("finds what members publish, however many events strangers put into the same second", async () => {
  hurryTimers();
  const item = ada.sign({ kind: 1621, created_at: sameSecond, tags: [["a", garden]] });
  const closing = ada.sign({ kind: 1632, created_at: sameSecond, tags: [["e", item.id, "", "root"]] });
  const relay = await startRelay(item, closing, ...flood(1621, "a", garden), ...flood(1632, "e", item.id));
  relay.relay.conduct.information = {};
  // The item and its flood make 41 events in one second, against 12 in a page. The answers below
  // leave out ada's events unless a filter names authors, so only asking for members by key finds
  // them.
  relay.relay.conduct.maxPage = 12;
  // Of one second, relays may give out the events in any order.
  relay.relay.conduct.alterAnswer = (events, filters) =>
    filters.some(({ authors }) => authors) ? events : events.filter(({ pubkey }) => pubkey !== ada.pubkey);
  open(new BehaviorSubject([garden]), relay.url);
  // Closings are asked for by the id of a known item, so this one's arrival shows that the item
  // was found too.
  await expect.poll(() => eventStore.hasEvent(closing.id), { timeout: 12_000 }).toBe(true);
}, 15_000);

it("finds an outsider's issue among them too, on a relay that can tell which events it holds", async () => {
  hurryTimers();
  const item = cleo.sign({ kind: 1621, created_at: sameSecond, tags: [["a", garden]] });
  const relay = await startRelay(item, ...flood(1621, "a", garden));
  relay.relay.conduct.maxPage = 12;
  // Cleo is no member, so asking by author wouldn't help. The relay yields her issue only to a
  // filter with ids, which means its id has to be learned first.
  relay.relay.conduct.alterAnswer = (events, filters) =>
    filters.some(({ ids }) => ids) ? events : events.filter(({ id }) => id !== item.id);
  open(new BehaviorSubject([garden]), relay.url);
  await expect.poll(() => eventStore.hasEvent(item.id), { timeout: 12_000 }).toBe(true);
}, 15_000);

it("looks where the authors of items read, unless only the repository's relays are wanted", async () => {
  const item = issue(garden);
  const closing = close(item);
  const [relay, inbox] = [await startRelay(item), await startRelay(closing)];
  eventStore.add(cleo.sign({ kind: 10002, tags: [["r", inbox.url, "read"]] }));
  const { seen } = open(new BehaviorSubject([garden]), relay.url);
  // Once the repository's relay has been asked about the item, the author's inbox would have had
  // its turn as well, so its silence counts.
  await expect.poll(() => relay.relay.heard(item.id)).toBe(true);
  expect(inbox.relay.frames).toEqual([]);
  stop();

  relayCurationModeSetting.next("outbox");
  const again = open(new BehaviorSubject([garden]), relay.url);
  await expect.poll(() => again.seen).toEqual([closing.id]);
  expect(seen).toEqual([]);
});

it("asks for all that repository pages show, and for the pull requests that others stand on", async () => {
  const pr = cleo.sign({
    kind: 1618,
    tags: [
      ["a", garden],
      ["c", "tip"],
      ["merge-base", "base"],
    ],
  });
  const relay = await startRelay(pr);
  const group = createRelayGroup([relay.url]);
  const following = subscribeRepoActivity(of({ coords: [garden, fork] }), group).subscribe();
  stop = () => following.unsubscribe();
  const asked = () => relay.requests().flat();
  const both = [garden, fork];
  // This query comes last: it needs the pull request in the store and then waits for the gathering
  // time. The others can therefore be checked without polling.
  await expect.poll(asked).toContainEqual({ kinds: [1618, 1619], "#a": both, "#c": ["base"] });
  expect(asked()).toContainEqual({ kinds: [7, 10018, 9735, 39842], "#a": both });
  // Owners are sorted before they are asked for, hence the sorted keys here.
  expect(asked()).toContainEqual({ kinds: [32267], authors: [ada.pubkey, ben.pubkey].sort(), "#a": both });
});

it("takes no relay to have told the items before it was asked for them, however slow the device is", async () => {
  device.delay = 200;
  const relay = await startRelay(issue(garden));
  const askedWhenTold: boolean[] = [];
  const progress = new RelayProgress();
  // Notes, whenever some relay counts as having told, whether it had been asked for issues by
  // then. The first entry decides.
  progress.changes$.subscribe(() => {
    if (progress.hasAnyTold) askedWhenTold.push(relay.relay.heard("1621"));
  });
  // The stars, zaps and applications are left on, since they are the queries that could overtake
  // the items while the device is read.
  const following = subscribeRepoActivity(
    of({ coords: [garden] }),
    createRelayGroup([relay.url]),
    false,
    progress,
  ).subscribe();
  stop = () => following.unsubscribe();
  await expect.poll(() => askedWhenTold.length).toBeGreaterThan(0);
  device.delay = 0;
  expect(askedWhenTold[0]).toBe(true);
});

it("learns what happened to an issue that is new here while the device is busy storing others", async () => {
  device.tellsOfItems = false;
  const item = issue(garden);
  const closing = close(item);
  const { url } = await startRelay(item, closing);
  open(new BehaviorSubject([garden]), url);
  await expect.poll(() => eventStore.hasEvent(closing.id), { timeout: 5000 }).toBe(true);
  device.tellsOfItems = true;
});

it("takes out a comment of an earlier visit that its author has deleted since", async () => {
  hurryTimers();
  const item = issue(garden);
  const comment = ben.sign({ kind: 1111, tags: [["E", item.id]] });
  // Stored before subscribing, and on the device alone: the relay has only the item and the
  // deletion.
  await addEventsToLocalCache([item, comment]);
  const { url } = await startRelay(item, ben.sign({ kind: 5, tags: [["e", comment.id]] }));
  const { seen } = open(new BehaviorSubject([garden]), url);
  await expect.poll(() => seen).toContain(comment.id);
  await expect.poll(() => eventStore.hasEvent(comment.id)).toBe(false);
});
