/*
 * Signs sample events, serves them from a test relay and expects timeAfterLastWordOf to return the
 * second after the latest event that counts. The second test also fills the shared event store,
 * where the function looks up the item that a closing event names.
 */
import "fake-indexeddb/auto";
import { afterEach, expect, it, vi } from "vitest";
import { unixNow } from "@/lib/newest-first";
import { eventStore } from "@/nostr/event-store";
import { startRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { timeAfterLastWordOf } from "./last-word";

afterEach(() => vi.useRealTimers());

it("lets a role end after what the person did last by a clock that runs ahead, not by one that is wrong", async () => {
  const date = new Date();
  const inSeconds = (seconds: number) => unixNow() + seconds;
  const close = (name: string, created_at: number) => person(name).sign({ kind: 1632, created_at });
  const merged = close("ben", inSeconds(200));
  // Ben's event 9000 seconds ahead is dropped as wrongly dated, and ada isn't asked about, so the
  // one at 200 decides.
  const relay = await startRelay(merged, close("ben", inSeconds(9000)), close("ada", inSeconds(400)));
  const end = () => timeAfterLastWordOf([person("ben").pubkey], [relay.url]);
  expect(await end()).toBe(merged.created_at + 1);
  vi.setSystemTime(Date.now() - 3_600_000); // and this one may be slow, as the client's own server knows
  // The later of served and local time counts; by the slow clock alone, ben's event would seem
  // over an hour ahead.
  vi.stubGlobal("fetch", async () => new Response(null, { headers: { date: date.toUTCString() } }));
  expect(await end()).toBe(merged.created_at + 1);
});

it("lets it end after the item that they closed by a slow clock: their word counts from then on", async () => {
  const issue = person("ada").sign({ kind: 1621, created_at: unixNow() + 100 });
  eventStore.add(issue);
  const closed = person("ben").sign({ kind: 1632, created_at: unixNow() - 100, tags: [["e", issue.id]] });
  const relay = await startRelay(closed);
  expect(await timeAfterLastWordOf([closed.pubkey], [relay.url])).toBe(issue.created_at + 1);
});
