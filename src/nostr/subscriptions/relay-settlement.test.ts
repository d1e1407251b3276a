import "fake-indexeddb/auto";
import { EventStore } from "applesauce-core/event-store";
import { BehaviorSubject, Subject } from "rxjs";
import { expect, it } from "vitest";
import { unixNow } from "@/lib/newest-first";
import { person } from "../../../world/people";
import { startPool, startRelay } from "../test-relays";
import type { AdditiveFilterChunk } from "./filter-chunks";
import { queryRelayToCompletion } from "./query-to-completion";
import {
  combineRelaySettlements,
  queryRelaySettlement,
  type RelaySettlement,
  settledEventQuery,
  watchRelaySettlement,
} from "./relay-settlement";

const ada = person("ada");
const notes = [{ kinds: [1] }];
/**
 * The age doubles as the content, so a test can tell from the store which note arrived: `note(0)`
 * is the newest.
 */
const note = (age: number) => ada.sign({ kind: 1, created_at: unixNow() - age, content: `${age}` });

it("tells a complete answer from one where relays failed or nobody could be asked", async () => {
  const [good, bad] = [await startRelay(note(1)), await startRelay(note(2))];
  bad.relay.conduct.refuseRequest = () => "blocked: not for you";
  const store = new EventStore();
  const told: RelaySettlement[] = [];
  queryRelaySettlement(startPool(), [good.url, bad.url], notes, store).subscribe((value) => told.push(value));
  await expect.poll(() => told.at(-1)).toEqual({ settled: true, relayCount: 2, failedRelayCount: 1 });
  // Both relays are counted from the first value on, because each reports itself as unsettled as
  // soon as it is subscribed to.
  expect(told[0]).toEqual({ settled: false, relayCount: 2, failedRelayCount: 0 });
  expect(store.getByFilters(notes).map(({ content }) => content)).toEqual(["1"]);

  good.relay.publish(note(0)); // the query goes on listening
  await expect.poll(() => store.getByFilters(notes)).toHaveLength(2);
  // With nobody to ask the query answers synchronously, as settled. Only `relayCount: 0` sets this
  // apart from a real answer.
  queryRelaySettlement(startPool(), [], notes, store).subscribe((value) => told.push(value));
  expect(told.at(-1)).toEqual({ settled: true, relayCount: 0, failedRelayCount: 0 });
});

it("doesn't take half a history for the whole one", async () => {
  const relay = await startRelay(...Array.from({ length: 30 }, (_, age) => note(age)));
  relay.relay.conduct.maxPage = 20;
  // The first request has no `until` and is served. With 30 notes and pages of 20 a second one is
  // needed, and its refusal makes the relay count as failed despite the notes it sent.
  relay.relay.conduct.refuseRequest = ([filter]) => (filter?.until ? "blocked: no history" : undefined);
  const told: RelaySettlement[] = [];
  const query = queryRelaySettlement(startPool(), [relay.url], notes, new EventStore(), { paginate: true });
  query.subscribe((value) => told.push(value));
  await expect.poll(() => told.at(-1)).toEqual({ settled: true, relayCount: 1, failedRelayCount: 1 });
});

it("follows relays that come and go and a query that grows", async () => {
  const [first, second] = [await startRelay(note(1)), await startRelay(note(2))];
  second.relay.conduct.endOfStoredAfter = "never";
  const relays = new BehaviorSubject([first.url]);
  const additions$ = new Subject<AdditiveFilterChunk>();
  const chunk = (key: string) => ({ key, filters: [{ kinds: [1], "#t": [key] }], deltaSafe: true });
  const told: RelaySettlement[] = [];
  watchRelaySettlement(
    startPool(),
    relays,
    { initial: [chunk("a")], additions$ },
    new EventStore(),
  ).subscribe((settlement) => told.push(settlement));
  const settled = (relayCount: number) => ({ settled: true, relayCount, failedRelayCount: 0 });

  await expect.poll(() => told.at(-1)).toEqual(settled(1));
  relays.next([first.url, second.url]);
  expect(told.at(-1)).toEqual({ settled: false, relayCount: 2, failedRelayCount: 0 });
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(told.at(-1)?.settled).toBe(false); // no time limit makes a silent relay settle
  // Dropping the silent relay deletes its state, so the remaining one settles the whole within
  // this call.
  relays.next([first.url]);
  expect(told.at(-1)).toEqual(settled(1));
  additions$.next(chunk("b"));
  // Waiting for the second request makes sure that the new chunk has reached the relay before the
  // settlement is checked: growth doesn't unsettle a relay that has answered.
  await expect.poll(() => first.requests()).toHaveLength(2);
  expect(told.at(-1)).toEqual(settled(1));
});

it("combines settlements to the least complete one", () => {
  const one = { settled: true, relayCount: 3, failedRelayCount: 0 };
  const other = { settled: false, relayCount: 5, failedRelayCount: 1 };
  // Counts aren't added up: the smaller `relayCount` of 3 and 5 is kept, and the larger
  // `failedRelayCount` of 0 and 1.
  expect(combineRelaySettlements([one, other])).toEqual({
    settled: false,
    relayCount: 3,
    failedRelayCount: 1,
  });
});

it("settles an event query once the device and all relays have been read", async () => {
  const relay = await startRelay(note(1));
  // A refusal settles the relay as failed, so the query still settles once the device has been
  // read.
  relay.relay.conduct.refuseRequest = () => "blocked: broken for good";
  const told: RelaySettlement[] = [];
  settledEventQuery(startPool(), [relay.url], notes, new EventStore()).subscribe((value) => told.push(value));
  await expect.poll(() => told.at(-1)).toEqual({ settled: true, relayCount: 1, failedRelayCount: 1 });
});

it("takes one relay's answer only when it is whole", async () => {
  const [whole, slow, refusing] = [await startRelay(note(1)), await startRelay(note(1)), await startRelay()];
  // The end of the stored events comes after 500, later than the 200 passed to the query, so the
  // result is the same as for a refusal: no events, and not complete.
  slow.relay.conduct.endOfStoredAfter = 500;
  refusing.relay.conduct.refuseRequest = () => "restricted: members only";
  const ask = ({ url }: typeof whole) => queryRelayToCompletion(startPool(), url, notes, 200);
  expect((await ask(whole)).events).toHaveLength(1);
  expect(await ask(slow)).toEqual({ events: [], complete: false });
  expect(await ask(refusing)).toEqual({ events: [], complete: false });
});
