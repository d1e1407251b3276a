/*
 * Runs the history loader against local relays that can be told to give short pages, refuse or
 * stay silent. Each test opens a loader with its own store through openHistory, asks for more, and
 * compares what arrived with what the loader claims: whether there is more, how far back it has
 * read, and whether enough relays have answered. Most of the expected numbers follow from the
 * dates of the signed events.
 */
import { EventStore } from "applesauce-core/event-store";
import type { Filter } from "applesauce-core/helpers/filter";
import { BehaviorSubject } from "rxjs";
import { expect, it, vi } from "vitest";
import { setPrivateListRelays } from "@/device/private-repository-registry";
import { hurryTimers } from "@/lib/test-clock";
import { startPool, startRelay, type TestRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { createNotificationHistoryLoader } from "./history-pager";

const ben = person("ben");
const filters = [{ kinds: [1], limit: 50 }, { kinds: [2] }];

/**
 * The cutoffs are functions, so a test can move them while the loader exists, and the relays are a
 * subject, so that one can be added later. By default both cutoffs are 0, which leaves every event
 * of these tests newer than what is archived or read.
 */
function openHistory(
  relays: TestRelay[],
  archivedBefore = () => 0,
  wanted: Filter[] = filters,
  readBefore = () => 0,
) {
  const store = new EventStore();
  const urls = new BehaviorSubject(relays.map(({ url }) => url));
  const places = { store, archivedBefore, readBefore };
  const loader = createNotificationHistoryLoader(startPool(), urls, wanted, places);
  // Resolves once loading has ended, with the total in the store and not the number that this call
  // added.
  async function load(size: number) {
    loader.loadMore(size);
    await expect.poll(() => loader.historyLoading$.value, { timeout: 6000 }).toBe(false);
    return store.getByFilters({ kinds: [1, 2] }).length;
  }
  return { loader, load, urls, store };
}

/**
 * Dates rise by one second per event: notes(1, 60, 1000) covers 1000 to 1059, so a time tells how
 * many events are newer.
 */
const notes = (kind: number, count: number, from: number) =>
  Array.from({ length: count }, (_, i) => ben.sign({ kind, content: `${i}`, created_at: from + i }));

// One rare event from long ago must not hide what the busier filter has in between, nor a relay that gives out little.
it.each([
  ["another kind", filters, ben.sign({ kind: 2, created_at: 10 })],
  [
    "what another brings as well",
    [{ kinds: [1] }, { kinds: [1], "#t": ["rare"] }],
    ben.sign({ kind: 1, created_at: 10, tags: [["t", "rare"]] }),
  ],
])("goes back by each filter on its own: past %s", async (_, wanted, rare) => {
  const relay = await startRelay(...notes(1, 60, 1000), rare);
  // Less than the 20 asked for, so a short page must not be taken for the end of what the relay
  // holds.
  relay.relay.conduct.maxPage = 12;
  let archivedBefore = 5;
  const { loader, load } = openHistory([relay], () => archivedBefore, wanted);
  expect(await load(20)).toBeLessThan(61);
  expect([loader.historyHasMore$.value, loader.historyReachedArchive$.value]).toEqual([true, false]);
  expect([loader.isReadBackTo(1059), loader.isReadBackTo(1000)]).toEqual([true, false]);
  // Now within the range already read, so the recheck alone reports the archive as reached,
  // without another request.
  archivedBefore = 1055;
  loader.recheckArchiveCutoff();
  expect(loader.historyReachedArchive$.value).toBe(true);
  await load(20);
  expect(await load(30)).toBe(61);
  expect([loader.historyHasMore$.value, loader.isReadBackTo(0)]).toEqual([false, true]);
});

// The counts are the 30 events of the crowded second plus the older one, 31, or the 15 that the
// relay gives of that second plus the older one, 16.
it.each([
  ["all of them", 500, [], 31],
  ["all of them, where the relay can tell which it holds beside those that it gives", 15, [77], 31],
  ["what is older, where the relay gives no more of them", 15, [], 16],
])("comes past an import, whose events are all of one second: %s", async (_, maxPage, abilities, count) => {
  // With one date for all, moving "until" can't page through them: the same second brings the same
  // events again, and a second less skips the rest.
  const crowd = Array.from({ length: 30 }, (_, i) =>
    ben.sign({ kind: 1, content: `${i}`, created_at: 1000 }),
  );
  const relay = await startRelay(...crowd, ben.sign({ kind: 1, created_at: 10 }));
  relay.relay.conduct.information = { supported_nips: abilities };
  relay.relay.conduct.maxPage = maxPage;
  const { loader, load } = openHistory([relay]);
  await load(20);
  expect(await load(20)).toBe(count);
  expect(loader.historyHasMore$.value).toBe(false);
});

it("goes on to what is older while a relay keeps it waiting for the rest of such a second", async () => {
  const relay = await startRelay(
    ...Array.from({ length: 30 }, (_, i) => ben.sign({ kind: 1, content: `${i}`, created_at: 1000 })),
    ben.sign({ kind: 1, created_at: 10 }),
  );
  const { conduct } = relay.relay;
  conduct.maxPage = 15;
  // Nothing is refused, as undefined is returned. The hook only waits for the first request by ids
  // and from then on keeps the relay from saying that it has sent everything.
  conduct.refuseRequest = (asked) => {
    if (asked.some(({ ids }) => ids)) conduct.endOfStoredAfter = "never";
    return undefined;
  };
  const { loader, store } = openHistory([relay]);
  loader.loadMore(20);
  await expect.poll(() => store.getByFilters({ kinds: [1], until: 10 }).length).toBe(1);
  // The older event has arrived, yet the second above it is still incomplete, so the loader may
  // not claim to have read that far.
  expect(loader.isReadBackTo(10)).toBe(false);
});

it("finds out at once that there is nothing, and gives a relay that says nothing five seconds", async () => {
  const [empty, silent] = [await startRelay(), await startRelay()];
  silent.relay.conduct.endOfStoredAfter = "never";
  const nothing = openHistory([empty]);
  await nothing.load(200);
  expect(nothing.loader.historyHasMore$.value).toBe(false);

  // Only the timeouts are faked, and they also move with real time, so connections still come
  // about while the test skips the seconds by hand.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  const { loader } = openHistory([empty, silent]);
  loader.loadMore(200);
  await vi.waitFor(() => expect(loader.isReadBackTo(0)).toBe(false));
  vi.advanceTimersByTime(4000);
  expect(loader.historyLoading$.value).toBe(true);
  vi.advanceTimersByTime(1000);
  // Giving up on the silent relay ends the loading but doesn't count as an answer: there may be
  // more, and one answer of two is no quorum.
  expect([loader.historyLoading$.value, loader.historyHasMore$.value]).toEqual([false, true]);
  expect(loader.hasQuorum()).toBe(false);
  vi.useRealTimers();
});

it("believes three relays that there is nothing, however many others refuse to answer", async () => {
  const relays = await Promise.all(Array.from({ length: 7 }, () => startRelay()));
  for (const { relay } of relays.slice(3)) relay.conduct.refuseRequest = () => "blocked: not here";
  const { loader, load } = openHistory(relays);
  expect(loader.hasQuorum()).toBe(false);
  await load(200);
  // Three answers make the quorum, but with four of seven refusing, the history still doesn't
  // count as read to its beginning.
  expect([loader.hasQuorum(), loader.isReadBackTo(0)]).toEqual([true, false]);
});

// Otherwise all that happened there in the meantime would count as read, on all devices.
it("doesn't know everything while a private relay is away", async () => {
  const relays = await Promise.all(Array.from({ length: 4 }, () => startRelay()));
  const away = relays[3];
  if (!away) return expect.unreachable();
  away.relay.conduct.refuseRequest = () => "blocked: not now";
  const { loader, load } = openHistory(relays);
  await load(200);
  // One refusal among four relays stands in the way of neither claim as long as that relay is an
  // ordinary one.
  expect([loader.isReadBackTo(0), loader.isAllKnownSince(0)]).toEqual([true, true]);
  // Nothing is loaded again after this: the same refusal weighs more as soon as the relay is known
  // as a private one.
  setPrivateListRelays("ben's", ben.pubkey, 1, [away.url]);
  expect([loader.isReadBackTo(0), loader.isAllKnownSince(0)]).toEqual([true, false]);
});

it("asks a relay that is only found later for as much as the others", async () => {
  const [known, late] = [await startRelay(), await startRelay(...notes(1, 30, 1000))];
  const { loader, load, urls } = openHistory([known]);
  expect(await load(20)).toBe(0);
  urls.next([known.url, late.url]);
  // No further load is called. The late relay is asked for 20 as well, and the newest 20 of 1000
  // to 1029 reach back to 1010; the ten before them are why there is more.
  await expect.poll(() => loader.isReadBackTo(1010)).toBe(true);
  await expect.poll(() => loader.historyHasMore$.value).toBe(true);
});

it("brings all that may be unread, however many there are of one thread, though another relay is silent", async () => {
  hurryTimers();
  const [relay, silent] = [await startRelay(...notes(1, 60, 1000)), await startRelay()];
  silent.relay.conduct.endOfStoredAfter = "never";
  const { loader, store } = openHistory([relay, silent], undefined, undefined, () => 1009);
  // Called once with 20, although 50 events, those from 1010 to 1059, are newer than the read
  // cutoff: the loader has to go on by itself.
  loader.loadUnread(20);
  await expect.poll(() => store.getByFilters({ kinds: [1] }).length, { timeout: 5000 }).toBe(50);
});

// Every page of everybody who is signed in asks for this.
it("asks only for what may be unread until somebody opens the inbox", async () => {
  const relay = await startRelay(...notes(1, 30, 1000), ...notes(2, 2, 500));
  const { loader, store } = openHistory([relay], undefined, undefined, () => 1019);
  const times = () => store.getByFilters({ kinds: [1, 2] }).map(({ created_at }) => created_at);
  loader.loadUnread(200);
  await expect.poll(() => loader.historyLoading$.value).toBe(false);
  // Of 1000 to 1029, only the ten from 1020 on are newer than the cutoff of 1019. The two of the
  // other kind, near 500, aren't fetched either.
  expect([times().length, Math.min(...times())]).toEqual([10, 1020]);
  expect([loader.isReadBackTo(1019), loader.isReadBackTo(1018)]).toEqual([true, false]);
  loader.loadUnread(200);
  // Opening right after another loadUnread must still lead to the full history: 30 events of one
  // kind and 2 of the other.
  loader.open(200);
  await expect.poll(() => loader.historyLoading$.value).toBe(false);
  expect([times().length, loader.isReadBackTo(0)]).toEqual([32, true]);
});
