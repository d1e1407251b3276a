/*
 * Tests what the client's relays and pool add to the toolkit: reconnect delays, one connection for
 * each address, recovery from dead connections, and which received events count as private. Each
 * test opens a relay of its own and steers how it behaves, while the client side is the shared
 * relayPool. Pool and private registry are therefore cleared after each test. Where a timeout or a
 * long absence matters, the clock is hurried or its date is set.
 */
import type { Relay } from "applesauce-relay";
import { filter, firstValueFrom, lastValueFrom, map, takeWhile, toArray } from "rxjs";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import {
  clearPrivateRegistry,
  isPrivateEventId,
  setPrivateListRelays,
} from "@/device/private-repository-registry";
import { hurryTimers } from "@/lib/test-clock";
import { type LoneRelay, openLoneRelay } from "../../world/lone-relay";
import { person } from "../../world/people";
import { eventStore } from "./event-store";
import { relayLiveness, relayPool, relayReconnectDelay, startRelayLiveness } from "./relay-pool";

vi.stubGlobal("WebSocket", WebSocket);
// endConnection builds a CloseEvent itself. A plain Event will do: it has no wasClean, so the end
// counts as unclean, as a loss should.
vi.stubGlobal("CloseEvent", Event);
const ada = person("ada");
let lone: LoneRelay;
let relay: Relay;

beforeEach(async () => {
  lone = await openLoneRelay();
  relay = relayPool.relay(lone.url);
});
afterEach(async () => {
  relayPool.close();
  clearPrivateRegistry();
  await lone.close();
});

test("reconnecting slows down to half an hour", () => {
  const seconds = [0, 1, 2, 3, 4, 9, 10, 99].map((attempt) => relayReconnectDelay(attempt) / 1000);
  // Attempts 0 and 1 both take the first delay. Attempt 9 takes the last in the table, 1200
  // seconds, and from 10 on the maximum of 1800 applies.
  expect(seconds).toEqual([1, 1, 2, 4, 30, 1200, 1800, 1800]);
});

test("one relay has one connection, whatever form its address is written in", () => {
  // The very same object, not an equal one: a second object would mean a second connection.
  expect(relayPool.relay(`${lone.url}//`)).toBe(relay);
  relayPool.remove(`${lone.url}/`);
  expect(relayPool.relays.has(lone.url)).toBe(false);
});

test("a connection that died unnoticed costs one event its answer, not the next", async () => {
  // Opens the connection beforehand. Were it only made for the next event, the timeout would pass
  // for slowness and the dead socket would be kept.
  await firstValueFrom(relay.event(ada.sign({ kind: 1 })));
  lone.relay.loseConnections();
  hurryTimers();
  expect(await firstValueFrom(relay.event(ada.sign({ kind: 1 })))).toMatchObject({ message: "Timeout" });
  // On a busy machine the hurried clock may cut an answer off; a dead connection never brings one.
  await expect.poll(() => firstValueFrom(relay.event(ada.sign({ kind: 1 })))).toMatchObject({ ok: true });
});

test("a slow relay keeps the connection that was only made for the event", async () => {
  // Unlike in the test before, nothing is connected yet when the event is sent, so the silence
  // doesn't end the connection.
  lone.relay.conduct.answerEvent = () => "silence";
  hurryTimers();
  expect(await firstValueFrom(relay.event(ada.sign({ kind: 1 })))).toMatchObject({ message: "Timeout" });
  expect(relay.connected).toBe(true);
});

test("a relay given up for dead is healthy again once it answers", async () => {
  startRelayLiveness();
  // Only the date is faked, so timers still run. The failures are recorded an hour apart.
  vi.useFakeTimers({ toFake: ["Date"] });
  for (let failure = 1; failure <= 5; failure++) {
    vi.setSystemTime(failure * 3_600_000);
    relayLiveness.recordFailure(lone.url);
  }
  vi.useRealTimers();
  expect(relayLiveness.getState(lone.url)?.state).toBe("dead");
  // Sending opens a connection, and on opening, a dead entry is reset before the success is
  // recorded.
  await firstValueFrom(relay.event(ada.sign({ kind: 1 })));
  expect(relayLiveness.getState(lone.url)?.state).toBe("online");
});

test("a group leaves out what no socket can be opened to", async () => {
  const event = ada.sign({ kind: 1 });
  const answers = await firstValueFrom(
    relayPool.event(["relay.example", "https://x.example", "", lone.url], event).pipe(toArray()),
  );
  // The left-out addresses give no answer at all, not even a failed one.
  expect(answers).toEqual([{ ok: true, message: "", from: lone.url }]);
});

test("a private relay's events are marked before anyone else sees them, also after it restarts", async () => {
  setPrivateListRelays("account", ada.pubkey, 1, [lone.url]);
  const markedWhenSeen = new Map<string, boolean>();
  // The mark is read at the moment the event arrives, so one set only afterwards would be recorded
  // as false. Each completed request is followed by a new one.
  const listen = () =>
    relay.req({ kinds: [1621, 30617] }).subscribe({
      next: (message) => {
        if (message.type === "EVENT")
          markedWhenSeen.set(message.event.id, isPrivateEventId(message.event.id));
      },
      error: () => {},
      complete: () => listen(), // the relay has ended the connection
    });
  listen();
  // Keeps something waiting on the relay across the restart, which is when messages of the next
  // connection could go unseen.
  const holder = relay.req({ kinds: [9] }, { resubscribe: true }).subscribe({ error: () => {} });

  const first = ada.sign({ kind: 1621, content: "first" });
  lone.relay.publish(first);
  await vi.waitFor(() => expect(markedWhenSeen.get(first.id)).toBe(true));

  lone.relay.endConnections();
  const second = ada.sign({ kind: 1621, content: "second" });
  const openlyAnnounced = ada.sign({ kind: 30617, tags: [["d", "open"]] });
  lone.relay.publish(second);
  lone.relay.publish(openlyAnnounced);
  // Three: the first issue, the second and the announcement. The last two come only if the new
  // connection is listened to.
  await vi.waitFor(() => expect(markedWhenSeen.size).toBe(3));
  expect(markedWhenSeen.get(second.id)).toBe(true);
  expect(markedWhenSeen.get(openlyAnnounced.id)).toBe(false);
  holder.unsubscribe();
});

test("what a private relay sent first is no secret once a public one sends it", async () => {
  const strangers = await openLoneRelay();
  setPrivateListRelays("account", ada.pubkey, 1, [strangers.url]);
  const [issue, secret] = ["open", "secret"].map((content) => ada.sign({ kind: 1621, content }));
  if (!issue || !secret) throw new Error("No issues");
  strangers.relay.stored.load([issue, secret]);
  lone.relay.stored.load([issue]);
  const isPrivateAfter = async (url: string) => {
    const answer = relayPool.relay(url).req({ kinds: [1621] });
    // The request would stay open after the stored events, so it is cut off at EOSE for the
    // promise to settle.
    await lastValueFrom(answer.pipe(takeWhile(({ type }) => type !== "EOSE")));
    return [issue, secret].map(({ id }) => isPrivateEventId(id));
  };
  // The order matters: the private relay marks both, then the public one, which has only the
  // first, lifts the mark from that one.
  expect(await isPrivateAfter(strangers.url)).toEqual([true, true]);
  expect(await isPrivateAfter(lone.url)).toEqual([false, true]);
  await strangers.close();
});

test("a private relay makes no public event count as private, neither as a copy nor unasked", async () => {
  setPrivateListRelays("account", ada.pubkey, 1, [lone.url]);
  const announcement = ada.sign({ kind: 30617, tags: [["d", "orchard"]] });
  const issue = ada.sign({ kind: 1621, tags: [["a", `30617:${ada.pubkey}:orchard`]] });
  const comment = ada.sign({ kind: 1111, tags: [["E", issue.id]] });
  const unasked = ada.sign({ kind: 1, content: "elsewhere" });
  // Names a repository that nothing in the store announces, so this one has to count as private.
  const secret = ada.sign({ kind: 1621, tags: [["a", `30617:${ada.pubkey}:vault`]] });
  lone.relay.stored.load([issue, comment, secret]);
  // Kind 1 is not among the kinds asked for below, so req drops it: four events are sent and three
  // received.
  lone.relay.conduct.alterAnswer = (events) => [...events, unasked];
  // Known before the private relay sends its copy, the issue stays public, and so does the comment
  // that refers to it.
  eventStore.add(announcement);
  eventStore.add(issue);
  const received = await firstValueFrom(
    relay.req({ kinds: [1621, 1111] }).pipe(
      takeWhile(({ type }) => type !== "EOSE"),
      filter((message) => message.type === "EVENT"),
      map(({ event }) => event.id),
      toArray(),
    ),
  );
  expect(new Set(received)).toEqual(new Set([issue.id, comment.id, secret.id]));
  expect([issue, comment, unasked, secret].map(({ id }) => isPrivateEventId(id))).toEqual([
    false,
    false,
    false,
    true,
  ]);
});
