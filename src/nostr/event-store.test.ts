/*
 * Checks what the shared event store accepts, merges and refuses, which relays it names, and what
 * it lets reach the device. Every test adds to the same `eventStore`, so events from one test are
 * still held in the next. The private-relay test calls `startEventStore`, which installs the
 * filter for relay hints and the writer for arriving events; the last test needs that writer, and
 * run alone it would find nothing stored.
 */
import "fake-indexeddb/auto";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { getSeenRelays } from "applesauce-core/helpers/relays";
import { expect, test } from "vitest";
import { localCacheRequest } from "@/device/local-event-cache";
import {
  clearPrivateRegistry,
  markEventPrivate,
  setPrivateListRelays,
} from "@/device/private-repository-registry";
import { relaysToName } from "@/events/relay-hints";
import { holdPlace, pageDrawn } from "@/lib/page-drawn";
import { person } from "../../world/people";
import { eventStore, startEventStore, storedDeletionsAwaited } from "./event-store";

const ada = person("ada");
/**
 * The round trip through JSON gives a new object without symbol keys, so no verdict or relay list
 * comes along with the copy.
 */
const received = (event: NostrEvent): NostrEvent => JSON.parse(JSON.stringify(event));

test("a second copy gives the stored instance and adds the relay it came from", () => {
  const note = ada.sign({ kind: 1 });
  const stored = eventStore.add(received(note), "wss://a.example");
  expect(eventStore.add(received(note), "wss://b.example")).toBe(stored);
  expect([...(getSeenRelays(stored ?? note) ?? [])]).toEqual(["wss://a.example", "wss://b.example"]);
  // Id and signature fit the stored note but the content doesn't, so the shortcut for exact copies
  // must not apply, nor may the sender be noted as a relay that has the note.
  expect(eventStore.add({ ...received(note), content: "forged" }, "wss://c.example")).toBeNull();
  expect(getSeenRelays(stored ?? note)?.size).toBe(2);
});

test("an outdated version says nothing about where the current one is", () => {
  const version = (created_at: number) => ada.sign({ kind: 30617, created_at, tags: [["d", "garden"]] });
  const current = eventStore.add(received(version(200)), "wss://a.example");
  expect(eventStore.add(received(version(100)), "wss://behind.example")).toBe(current);
  expect([...(getSeenRelays(current ?? version(200)) ?? [])]).toEqual(["wss://a.example"]);
});

test.each([
  ["no tags", { tags: undefined }],
  ["tags that are no texts", { tags: [["d", 5]] }],
  ["nothing at all", undefined],
])("what a relay sends with %s is refused, not choked on", (_, fields) => {
  // In the last case `fields` is undefined, so `odd` is too, and `add` gets no event at all.
  const odd = fields && { ...received(ada.sign({ kind: 30617 })), ...fields };
  expect(eventStore.add(odd as NostrEvent)).toBeNull();
});

test("an issue with thousands of labels is ignored, a long patch and the list of somebody who follows thousands are not", () => {
  // 5,000 tags exceed the limit of 2,000, but at about 65 characters each they come to some
  // 325,000, far below the 5,000,000 allowed. So only the tag count, and the kinds exempt from it,
  // decide here.
  const many = (name: string) => Array.from({ length: 5_000 }, (_, id) => [name, `${id}`.padStart(64, "0")]);
  const takes = (event: Partial<NostrEvent>) =>
    eventStore.add(received(ada.sign({ kind: 1, ...event }))) !== null;
  expect(takes({ kind: 1621, tags: many("t") })).toBe(false);
  expect(takes({ kind: 1617, content: "+ a\n".repeat(100_000) })).toBe(true);
  expect(takes({ kind: 3, tags: many("p") })).toBe(true);
  expect(takes({ kind: 30618, tags: [["d", "garden"], ...many("refs/tags/a")] })).toBe(true);
});

test("no link to a public event names the private relay that has a copy of it", async () => {
  startEventStore();
  await storedDeletionsAwaited();
  const { pubkey } = ada;
  setPrivateListRelays("account", pubkey, 1, ["wss://members.example"]);
  const [issue, secret] = ["open", "secret"].map((content) => received(ada.sign({ kind: 1621, content })));
  if (!issue || !secret) throw new Error("No issues");
  markEventPrivate(secret);
  const relaysOf = (event: NostrEvent) => {
    for (const relay of ["wss://members.example", "wss://open.example"]) eventStore.add(event, relay);
    return relaysToName(eventStore.getEvent(event.id) ?? event);
  };
  expect(relaysOf(issue)).toEqual(["wss://open.example"]);
  expect(relaysOf(secret)).toContain("wss://members.example");
  clearPrivateRegistry(); // another account goes on, and shall not tell whose service the last one uses
  expect(relaysOf(issue)).toEqual(["wss://open.example"]);
});

test("what was private when it came is never written to the device, though its reader signs out before", async () => {
  const leavePlace = holdPlace();
  const [comment, secret] = ["open", "secret"].map((content) => received(ada.sign({ kind: 1111, content })));
  if (!comment || !secret) throw new Error("No comments");
  markEventPrivate(secret);
  // Privacy has to be decided as each event arrives: by the time the batch is written, the
  // registry is empty.
  for (const event of [secret, comment]) eventStore.add(event, "wss://members.example");
  clearPrivateRegistry();
  leavePlace();
  await pageDrawn();
  const stored = () => localCacheRequest([{ kinds: [1111] }]);
  // Both events would be written in one batch, so once anything is stored, the secret's absence
  // means something.
  await expect.poll(stored).not.toEqual([]);
  expect((await stored()).map(({ id }) => id)).toEqual([comment.id]);
});
