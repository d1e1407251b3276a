/*
 * Runs the outbox against three relays on real sockets that refuse, stay silent or drop
 * connections at random, and reloads the page three times on the way. In the end each pair of
 * event and relay must be accounted for: the relay has the event, or the item says why not. The
 * clock is faked while the sockets are not, so `letPass` has to let the traffic settle before each
 * jump in time.
 */
import type { RelayGroupId } from "./relay-group-id";
import "fake-indexeddb/auto";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { filter, NEVER } from "rxjs";
import { afterEach, expect, test, vi } from "vitest";
import { seededRandom } from "@/lib/seeded-random";
import { person } from "../../../world/people";
import type { EventAnswer } from "../../../world/relay";
import { relayPool } from "../relay-pool";
import { startRelay, type TestRelay } from "../test-relays";
import { OutboxStore } from "./outbox-store";
import { sendToRelay } from "./publish-to-each-relay";

// Events are sent over real sockets while the clock is faked: an hour of retries passes in seconds.
const pause = (
  (wait) => (ms: number) =>
    new Promise((resolve) => wait(resolve, ms))
)(setTimeout);
const ada = person("ada");

afterEach(() => {
  vi.useRealTimers();
  relayPool.close();
});

/** One visit of the page; what it does not finish is left to the next. */
async function openPage(relaysOf: (group: RelayGroupId) => string[]) {
  let isOpen = true;
  const outbox = new OutboxStore({
    // A closed page must neither send nor hear: the filter drops answers that still arrive, and
    // those that closing the pool brings about, so the old store can't write over what the next
    // page does.
    send: (url, { event }) => (isOpen ? sendToRelay(url, event).pipe(filter(() => isOpen)) : NEVER),
    resolveGroup: async (group) => relaysOf(group),
    publishPrivately: () => Promise.reject(new Error("Nothing here is private")),
    online$: NEVER,
    otherWindows$: NEVER,
    tellOtherWindows: () => {},
  });
  await outbox.start();
  return {
    outbox,
    close() {
      isOpen = false;
      relayPool.close();
    },
  };
}

async function letPass(ms: number, relays: TestRelay[]) {
  const traffic = () => relays.reduce((sum, { relay }) => sum + relay.frames.length, 0);
  const end = Date.now() + ms;
  // Without a timer left nothing more is due, so the rest of the time need not be played through.
  while (Date.now() < end && vi.getTimerCount() > 0) {
    // Pauses for 3 real milliseconds until no new frame was counted meanwhile. Starting at -1
    // makes sure of one pause at least.
    for (let seen = -1; seen !== traffic(); await pause(3)) seen = traffic();
    vi.advanceTimersToNextTimer();
    vi.advanceTimersByTime(500);
  }
}

test("200 events reach every relay once through refusals, silence, rate limits, drops and three reloads", async () => {
  const random = seededRandom(7);
  const relays = [await startRelay(), await startRelay(), await startRelay()];
  const troubles: (() => EventAnswer | "silence")[] = [
    () => ({ accepted: false, message: "rate-limited: slow down" }),
    () => ({ accepted: false, message: "error: try again later" }),
    () => ({ accepted: false, message: "blocked: not you" }),
    () => "silence",
  ];
  for (const { relay } of relays) {
    relay.conduct.answerEvent = () => {
      if (random() < 0.02) relay.dropConnections();
      return random() < 0.3 ? troubles[Math.floor(random() * troubles.length)]?.() : undefined;
    };
  }
  // Comes after the relays have started, and `pause` took hold of the real setTimeout long before.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] });

  const [a, b, c] = relays.map(({ url }) => url);
  const groups = new Map<RelayGroupId, string[]>([
    [`outbox:${ada.pubkey}`, [a ?? ""]],
    ["fallback-relays", [a ?? "", b ?? ""]],
    ["git-index", [c ?? ""]],
  ]);
  const events: NostrEvent[] = [];
  let page = await openPage((group) => groups.get(group) ?? []);
  for (let visit = 0; visit < 4; visit++) {
    if (visit > 0) {
      page.close();
      page = await openPage((group) => groups.get(group) ?? []);
    }
    const batch = Array.from({ length: 50 }, (_, i) => ada.sign({ kind: 1621, content: `${visit} ${i}` }));
    events.push(...batch);
    for (const event of batch) page.outbox.publish(event, [...groups.keys()]);
    // The publish calls are not awaited; the page may close as soon as all events so far are
    // listed, even if most are still unsent.
    await vi.waitUntil(() => page.outbox.items$.value.length === events.length); // then the page may be gone
  }
  // The automatic retries wait 65 s, 300 s and 3600 s, together 3965 s, so two hours leave room
  // for the last one and for silent relays to time out.
  await letPass(2 * 3_600_000, relays);

  const items = new Map(page.outbox.items$.value.map((item) => [item.id, item]));
  const outcomes = { held: 0, refused: 0, unexplained: [] as unknown[] };
  for (const event of events) {
    for (const { url, relay } of relays) {
      const row = items.get(event.id)?.relays.find((entry) => entry.url === url);
      const isHeld = relay.stored.query([{ ids: [event.id] }]).length === 1;
      const isRefused = row?.status === "permanent" || row?.status === "failed";
      // The relay's own store decides, whatever the item says: an answer may be lost with its
      // connection after the event was taken.
      if (isHeld) outcomes.held++;
      else if (isRefused && row.message) outcomes.refused++;
      else outcomes.unexplained.push(row);
    }
  }
  expect(outcomes.unexplained).toEqual([]);
  // There are 200 × 3 = 600 pairs, so fewer than 100 may end without the event.
  expect(outcomes.held).toBeGreaterThan(500); // only "blocked" and four troubles in a row keep an event away
}, 60_000);
