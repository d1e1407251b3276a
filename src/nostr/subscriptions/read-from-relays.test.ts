/*
 * Runs the reading functions against relays started within each test, then checks the readings
 * they give and what lands in the event store. A relay's conduct is set to make it refuse, stay
 * silent or cap its pages, and may change midway. Readers drop repeated readings, so whole arrays
 * can be compared. Most results come later, so checks poll for them; those that don't poll need
 * the state to be there already.
 */
import "fake-indexeddb/auto";
import { EventStore } from "applesauce-core/event-store";
import { BehaviorSubject, Subject } from "rxjs";
import { expect, it } from "vitest";
import { addEventsToLocalCache } from "@/device/local-event-cache";
import { unixNow } from "@/lib/newest-first";
import { hurryTimers } from "@/lib/test-clock";
import { person } from "../../../world/people";
import { startPool, startRelay } from "../test-relays";
import type { AdditiveFilterChunk } from "./filter-chunks";
import { readGrowingQuery } from "./growing-subscription";
import { queryRelayToCompletion } from "./query-to-completion";
import { type ReadOptions, readFromRelays, retryUnread, withDevice } from "./read-from-relays";
import type { Reading } from "./relay-progress";

const ada = person("ada");
const notes = [{ kinds: [1] }];
/**
 * Age counts seconds back from now, so a higher number is an older event: note(5) was published
 * five seconds ago.
 */
const note = (age: number) => ada.sign({ kind: 1, created_at: unixNow() - age, content: `${age}` });

/**
 * Subscribes at once and leaves the subscription open: the returned array goes on growing, and
 * later steps of a test read from the same one.
 */
function read(urls: string[], options?: ReadOptions) {
  const store = new EventStore();
  const readings: Reading[] = [];
  readFromRelays(startPool(), urls, notes, store, options).subscribe((reading) => readings.push(reading));
  return { store, readings };
}

it("tells nothing there from nobody who could tell", async () => {
  hurryTimers();
  const [empty, refusing, silent] = [await startRelay(), await startRelay(), await startRelay()];
  refusing.relay.conduct.refuseRequest = () => "rate-limited: slow down";
  silent.relay.conduct.endOfStoredAfter = "never";
  // With no relays nothing is waited for: the reading has to come during the subscribe call,
  // without "loading" before it.
  expect(read([]).readings).toEqual(["unread"]);
  const refused = read([refusing.url]);
  const unanswered = read([silent.url]);
  const answered = read([refusing.url, empty.url]);
  await expect.poll(() => answered.readings).toEqual(["loading", "partly"]);
  await expect.poll(() => refused.readings).toEqual(["loading", "unread"]);
  await expect.poll(() => unanswered.readings).toEqual(["loading", "unread"]);

  silent.relay.conduct.endOfStoredAfter = 0;
  silent.relay.publish(ada.sign({ kind: 1, content: "Here" }));
  // Reaches every open reader that may lack something, so the silent relay must have changed its
  // conduct before this.
  retryUnread();
  await expect.poll(() => unanswered.readings).toEqual(["loading", "unread", "loading", "read"]);
  expect(unanswered.store.getByFilters(notes)).toHaveLength(1);
  // "partly" counts as lacking too, so this reader asked again, and its first relay still refuses.
  expect(answered.readings).toEqual(["loading", "partly", "loading", "partly"]);
});

it("goes on asking a relay that gives nothing for a long time", async () => {
  hurryTimers(50);
  const relay = await startRelay(note(1));
  relay.relay.conduct.refuseRequest = () => "error: starting up";
  const { store, readings } = read([relay.url]);
  // The reader sets no limit on retries, so only a final refusal could stop the requests.
  await expect.poll(() => relay.requests().length).toBeGreaterThan(5);
  relay.relay.conduct.refuseRequest = undefined;
  await expect.poll(() => readings.at(-1)).toBe("read");
  expect(store.getByFilters(notes)).toHaveLength(1);
});

it("goes on listening, and doesn't take half a history for the whole one", async () => {
  const relay = await startRelay(...Array.from({ length: 30 }, (_, age) => note(age)));
  relay.relay.conduct.maxPage = 20;
  // Only requests for older pages carry `until`. The first answer gets through, and the page after
  // it is refused.
  relay.relay.conduct.refuseRequest = ([filter]) => (filter?.until ? "blocked: no history" : undefined);
  const { store, readings } = read([relay.url], { paginate: true });
  await expect.poll(() => readings).toEqual(["loading", "unread"]);
  // The older page had a request of its own, so its refusal leaves the first one open for new
  // events.
  relay.relay.publish(ada.sign({ kind: 1, content: "news" }));
  await expect.poll(() => store.getByFilters(notes).some(({ content }) => content === "news")).toBe(true);
});

it("follows relays that come and go and a query that grows", async () => {
  const [first, second] = [await startRelay(note(1)), await startRelay(note(2))];
  second.relay.conduct.endOfStoredAfter = "never";
  const relays = new BehaviorSubject([first.url]);
  const additions$ = new Subject<AdditiveFilterChunk>();
  const chunk = (key: string) => ({ key, filters: [{ kinds: [1], "#t": [key] }], deltaSafe: true });
  const readings: Reading[] = [];
  readGrowingQuery(startPool(), relays, { initial: [chunk("a")], additions$ }, new EventStore()).subscribe(
    (reading) => readings.push(reading),
  );

  await expect.poll(() => readings).toEqual(["loading", "read"]);
  relays.next([first.url, second.url]);
  // Not polled: the reading must change within next() itself. The second relay never ends its
  // stored events, so only dropping it can bring "read" back.
  expect(readings.at(-1)).toBe("loading");
  relays.next([first.url]);
  expect(readings.at(-1)).toBe("read");
  additions$.next(chunk("b"));
  await expect.poll(() => first.requests().length).toBeGreaterThan(2);
  expect(readings.at(-1)).toBe("read");
});

it("is not done before the device has been read as well", async () => {
  const relay = await startRelay();
  await addEventsToLocalCache([note(5)]);
  const store = new EventStore();
  const counts: [Reading, number][] = [];
  // Each reading is paired with the store's count at that moment. A "read" given too early would
  // stay ["read", 0], since it isn't repeated.
  withDevice(readFromRelays(startPool(), [relay.url], notes, store), notes, store).subscribe((reading) =>
    counts.push([reading, store.getByFilters(notes).length]),
  );
  await expect.poll(() => counts.at(-1)).toEqual(["read", 1]);
});

it("takes one relay's answer only when it is whole", async () => {
  const [whole, slow, refusing] = [await startRelay(note(1)), await startRelay(note(1)), await startRelay()];
  slow.relay.conduct.endOfStoredAfter = 500;
  refusing.relay.conduct.refuseRequest = () => "restricted: members only";
  const ask = ({ url }: typeof whole, patience = 10_000) =>
    queryRelayToCompletion(startPool(), url, notes, patience);
  expect((await ask(whole)).events).toHaveLength(1);
  // The end comes after 500, the limit is 200. Even a note that arrived in between is withheld,
  // and no refusal is named.
  expect(await ask(slow, 200)).toEqual({ events: [], complete: false });
  expect(await ask(refusing)).toEqual({ events: [], complete: false, refusal: "permanent" });
});
