/*
 * Plays whole visits of the page against one IndexedDB: each `openPage` loads fresh modules and a
 * new `OutboxStore`, so two pages share only what is stored and the news a test passes between
 * them. Sends are recorded in `sent` and stay open until the test answers them. Tests publish,
 * answer, move the clock or change the relay groups, then look at the listed items and at which
 * relays were sent to. Pages that should pick up stored items must call `start` first.
 */
import type { RelayGroupId } from "./relay-group-id";
import "fake-indexeddb/auto";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { IDBFactory } from "fake-indexeddb";
import { Subject } from "rxjs";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { person } from "../../../world/people";
import { type OutboxItem, relaysWithEvent } from "./outbox-item";
import type { WindowNews } from "./outbox-store";

const ada = person("ada");
/**
 * The random content gives each note its own id; notes alike in everything would be one event and
 * so one item.
 */
const note = () => ada.sign({ kind: 1, content: `${Math.random()}` });
type Answer = { ok: boolean; message?: string };

/** The outbox as one visit of the page has it, with relays that answer when the test says so. */
async function openPage(groups: Record<string, string[] | Promise<string[]>>) {
  // Without this a second page would get the modules of the first, along with whatever they hold
  // in memory, and would not resemble a new visit.
  vi.resetModules();
  const { OutboxStore } = await import("./outbox-store");
  const sent: { url: string; event: NostrEvent; answer: Subject<Answer> }[] = [];
  const online$ = new Subject<void>();
  const otherWindows$ = new Subject<WindowNews>();
  const tellOtherWindows = vi.fn();
  const publishPrivately = vi.fn(async () => {});
  const outbox = new OutboxStore({
    send(url, { event }) {
      const answer = new Subject<Answer>();
      sent.push({ url, event, answer });
      return answer;
    },
    // Looks into `groups` at each call, so a test can change a group later and have the next
    // lookup see it.
    resolveGroup: async (group) => groups[group] ?? Promise.reject(new Error("unknown group")),
    publishPrivately,
    online$,
    otherWindows$,
    tellOtherWindows,
  });
  // A send nobody listens to any more is passed over, so after a retry the answer goes to the new
  // send and not to the finished one.
  const findSend = (url: string) => sent.find((one) => one.url === url && one.answer.observed);
  const reply = (url: string, answer: Answer) => findSend(url)?.answer.next(answer);
  return {
    outbox,
    online$,
    otherWindows$,
    tellOtherWindows,
    publishPrivately,
    sentTo: () => sent.map(({ url }) => url),
    eventsFor: (relay: string) => sent.flatMap(({ url, event }) => (url === relay ? event.id : [])).sort(),
    /** Done when the relays are known. */
    async publish(event: NostrEvent, groupIds: RelayGroupId[]) {
      await outbox.publish(event, groupIds);
      await vi.waitUntil(() => outbox.items$.value.every((item) => !item.resolving));
    },
    reply,
    /** Done when the item shows it. */
    async answer(url: string, answer: Answer) {
      const send = await vi.waitUntil(() => findSend(url));
      send.answer.next(answer);
      const answered = () => outbox.items$.value.filter((item) => item.id === send.event.id);
      // `next` returns before the item has changed, so this waits until the last attempt on record
      // matches the answer.
      await vi.waitFor(() => expect(rowOf(answered(), url)?.attempts.at(-1)?.ok).toBe(answer.ok));
    },
  };
}
const rowOf = (items: OutboxItem[], url: string) =>
  items.flatMap((item) => item.relays).find((relay) => relay.url === url);

const A = "wss://a.example";
const B = "wss://b.example";
const C = "wss://c.example";

beforeEach(() => {
  // Only Date is faked: the database and the waiting helpers still need real timers.
  vi.useFakeTimers({ toFake: ["Date"] });
  // An empty database for each test, or items of the one before would be sent too.
  globalThis.indexedDB = new IDBFactory();
});
afterEach(() => {
  vi.useRealTimers();
});

test("an event whose page closes while its relays are looked up leaves with another window or the next visit", async () => {
  const other = await openPage({ "index-relays": [B] });
  await other.outbox.start();
  // This lookup never ends, as if the page were closed in the middle of it.
  const closed = await openPage({ "index-relays": new Promise(() => {}) });
  await closed.outbox.publish(note(), ["index-relays"]);
  // The closing window's item is known to the other one only through storage; this news makes it
  // look there.
  other.otherWindows$.next("closed");
  await vi.waitFor(() => expect(other.sentTo()).toEqual([B]));
  const next = await openPage({ "index-relays": [A] });
  await next.outbox.start();
  // The visit looks the group up anew and adds A, while B stays in the item and has not answered
  // yet.
  expect(next.sentTo().sort()).toEqual([A, B]);
});

test("the last send goes to relays that nobody knew when the event was published", async () => {
  const first = await openPage({ "fallback-relays": [A] });
  await first.publish(note(), ["fallback-relays", "30617:ada:docs"]);
  await first.answer(A, { ok: true });
  // Eight days on, the item is old enough for one last send before it is let go.
  vi.setSystemTime(Date.now() + 8 * 24 * 3_600_000);
  const last = await openPage({ "fallback-relays": [A], "30617:ada:docs": [B] });
  // Not awaited, since B never answers here and `start` may wait for the last send.
  void last.outbox.start();
  // A has accepted already and must not get the event again; B comes from a group that could not
  // be resolved on the first visit.
  await vi.waitFor(() => expect(last.sentTo()).toEqual([B]));
});

test("the last send is no send without a network: the next visit tries again", async () => {
  const first = await openPage({ "fallback-relays": [A] });
  await first.publish(note(), ["fallback-relays"]);
  vi.setSystemTime(Date.now() + 8 * 24 * 3_600_000);
  // Two visits in turn. A failed connection says nothing about the event, so the second visit
  // sends it again. "blocked" is a relay's real answer: with it the last send is done.
  for (const message of ["WebSocket connection failed", "blocked: not today"]) {
    const later = await openPage({ "fallback-relays": [A] });
    const started = later.outbox.start();
    await vi.waitFor(() => expect(later.sentTo()).toEqual([A]));
    later.reply(A, { ok: false, message });
    await started;
  }
  // Nothing is sent now, since the refusal on the visit before has ended the matter.
  const last = await openPage({ "fallback-relays": [A] });
  await last.outbox.start();
  expect(last.sentTo()).toEqual([]);
});

test("what can't be stored is neither sent nor listed, and its author reads what to do", async () => {
  const page = await openPage({ "index-relays": [A] });
  // Some browsers throw from `open` itself when a site may not store data.
  vi.spyOn(indexedDB, "open").mockImplementation(() => {
    throw new DOMException("Access is denied for this document.", "SecurityError");
  });
  // The wording comes from the database module, which replaces the browser's own message with
  // advice.
  await expect(page.outbox.publish(note(), ["index-relays"])).rejects.toThrow("let this site store data");
  expect([page.outbox.items$.value, page.sentTo()]).toEqual([[], []]);
});

test("answers that come at once are all kept, and change no other item", async () => {
  // The second address is A in another spelling and the last is no relay address, so just A and B
  // are sent to.
  const page = await openPage({ "index-relays": [A, `${A}/`, B, "not a relay"] });
  const other = note();
  await page.publish(other, []);
  await page.publish(note(), ["index-relays"]);
  const before = page.outbox.items$.value.find((item) => item.id === other.id);
  // Both answers change the same item. If each were applied to the item as it was before, the
  // later write would wipe out the earlier answer.
  await Promise.all([page.answer(A, { ok: true }), page.answer(B, { ok: false, message: "blocked: no" })]);
  expect([A, B].map((url) => rowOf(page.outbox.items$.value, url)?.status)).toEqual(["success", "permanent"]);
  expect(page.sentTo()).toEqual([A, B]);
  // `toBe` asks for the same object: an untouched item is not even copied.
  expect(page.outbox.items$.value.find((item) => item.id === other.id)).toBe(before);

  // A visit without any groups shows what was stored, and it must match what the first page had in
  // memory.
  const next = await openPage({});
  await next.outbox.start();
  const statuses = (items: OutboxItem[]) => items.flatMap((item) => item.relays.map((relay) => relay.status));
  expect(statuses(next.outbox.items$.value)).toEqual(statuses(page.outbox.items$.value));
});

test("a relay list that arrives later brings in its relays, also where former ones have the event", async () => {
  const groups: Record<string, string[]> = { "fallback-relays": [A], [`inbox:${ada.pubkey}`]: [] };
  const page = await openPage(groups);
  await page.publish(note(), ["fallback-relays", `inbox:${ada.pubkey}`]);
  groups[`inbox:${ada.pubkey}`] = [A, B];
  // Somebody else's relay list has changed, which concerns no group of this item, so nothing new
  // is sent.
  await page.outbox.reResolveRelayGroups([`inbox:${"b".repeat(64)}`]);
  expect(page.sentTo()).toEqual([A]);
  await page.outbox.reResolveRelayGroups([`inbox:${ada.pubkey}`]);
  // A now serves both groups but had its send already; only B is new.
  expect(page.sentTo()).toEqual([A, B]);
  await page.answer(A, { ok: true });
  // A alone is enough, as it stands for the fallback relays and for the inbox; B need not have
  // answered.
  expect(page.outbox.items$.value[0]?.broadlySent).toBe(true);
});

test("who has moved gets what their former relays took, but no older versions, and nothing that is private by now", async () => {
  const coordinate = `30617:${ada.pubkey}:attic` as const;
  // Both lists have the same author, kind and "d" tag, so the newer one replaces the older.
  const list = (created_at: number) => ada.sign({ kind: 30078, created_at, tags: [["d", "marks"]] });
  const [call, told, older, newer] = [note(), note(), list(1), list(2)];
  const closed = ada.sign({ kind: 1621, tags: [["a", coordinate]] });
  const groups: Record<string, string[]> = { "inbox:one": [A], "best-effort:inbox:one": [A] };
  const page = await openPage(groups);
  for (const event of [call, older, newer, closed]) await page.publish(event, ["inbox:one"]);
  await page.publish(told, ["best-effort:inbox:one"]);
  await vi.waitUntil(() => {
    // One call answers one open send, so it is repeated until every item has a relay that holds
    // its event.
    page.reply(A, { ok: true });
    return page.outbox.items$.value.every((item) => relaysWithEvent(item).length > 0);
  });
  // Imported only now, after `openPage` has reset the modules, so that it is the same registry the
  // outbox asks.
  const registry = await import("@/device/private-repository-registry");
  registry.markPrivateCoordinate(coordinate);
  for (const group of Object.keys(groups)) groups[group] = [B];
  // Only the plain group is named, yet `told`, which was published to its best-effort form, has to
  // follow as well.
  await page.outbox.reResolveRelayGroups(["inbox:one"]);
  // Missing are `older`, which `newer` replaces, and `closed`, whose repository was marked private
  // after it was first sent.
  expect(page.eventsFor(B)).toEqual([call, newer, told].map(({ id }) => id).sort());
});

test("the next visit sends what is due, waits for what is not, and lets old items go", async () => {
  const groups = { "inbox:one": [A], "inbox:two": [B], "inbox:three": [C] };
  const start = Date.now();
  const first = await openPage(groups);
  await first.publish(note(), ["inbox:one"]);
  await first.answer(A, { ok: true });
  await first.publish(note(), ["inbox:two"]);
  // An answer of no known kind ends as failed, without an automatic retry; a new visit tries it at
  // once.
  await first.answer(B, { ok: false, message: "odd" });
  await first.publish(note(), ["inbox:three"]);
  // A timeout is retried after 65 seconds, a date that the next visit must respect.
  await first.answer(C, { ok: false, message: "Timeout" });

  const second = await openPage(groups);
  // Five seconds after the start C is not due yet, hence only B below. Another 65 seconds make it
  // 70, past C's retry time.
  vi.useFakeTimers({ toFake: ["setTimeout", "setInterval", "Date"], now: start + 5000 });
  await second.outbox.start();
  expect(second.sentTo()).toEqual([B]);
  vi.advanceTimersByTime(65_000);
  expect(second.sentTo()).toEqual([B, C]);

  // After 49 hours the item that A accepted is gone, while the two undelivered ones are still
  // listed.
  vi.useFakeTimers({ toFake: ["Date"], now: start + 49 * 3_600_000 });
  const third = await openPage(groups);
  await third.outbox.start();
  expect(third.outbox.items$.value.flatMap((item) => item.relayGroupDefs).sort()).toEqual([
    "inbox:three",
    "inbox:two",
  ]);

  vi.setSystemTime(start + 8 * 24 * 3_600_000);
  const last = await openPage(groups);
  const started = last.outbox.start();
  await vi.waitFor(() => expect(last.sentTo().sort()).toEqual([B, C]));
  // `start` is held up until the last sends are answered; then even these items leave the queue.
  for (const url of [B, C]) last.reply(url, { ok: true });
  await started;
  expect(last.outbox.items$.value).toEqual([]);
});

test("a network that comes back and a person who asks need not wait for the next retry", async () => {
  const groups: Record<string, string[]> = { "inbox:one": [A, B], "inbox:ben": [] }; // his list is out of reach
  const page = await openPage(groups);
  await page.outbox.start();
  await page.publish(note(), ["inbox:one", "inbox:ben"]);
  await page.answer(A, { ok: false, message: "WebSocket connection failed" });
  await page.answer(B, { ok: false, message: "rate-limited: slow down" });
  groups["inbox:ben"] = [C];
  page.online$.next();
  // A is tried again because its connection had failed. B is not, since a new network doesn't lift
  // a rate limit. C comes from looking up the group that had no relay.
  await vi.waitFor(() => expect(page.sentTo()).toEqual([A, B, A, C]));
  const [item] = page.outbox.items$.value;
  await page.answer(A, { ok: true });
  await page.outbox.retryRelay(item?.id ?? "", A);
  expect(page.sentTo()).toEqual([A, B, A, C]); // it has the event
  await page.outbox.dismiss(item?.id ?? "");
  expect(page.outbox.items$.value).toEqual([]);
});

test("whoever has no relay list is told also when relays were too slow to say so", async () => {
  const groups: Record<string, string[]> = { "inbox:ada": [A], "inbox:noor": [] };
  const page = await openPage(groups);
  vi.useFakeTimers({ toFake: ["setTimeout", "setInterval", "Date"] });
  await page.publish(note(), ["inbox:ada", "inbox:noor"]);
  groups["inbox:noor"] = [B];
  // No news of the changed list reaches the outbox here: it has to look again by itself. The async
  // form lets promises settle between timers.
  await vi.advanceTimersByTimeAsync(65_000);
  await vi.waitFor(() => expect(page.sentTo()).toEqual([A, B]));
});

test("what is dismissed in one window is sent by none, and stays gone", async () => {
  const [page, other] = [await openPage({ "inbox:one": [A] }), await openPage({ "inbox:one": [A] })];
  await page.publish(note(), ["inbox:one"]);
  await page.answer(A, { ok: false, message: "Timeout" });
  await other.outbox.start();
  // News goes one way only, from `page` to `other`, which is all this test needs.
  page.tellOtherWindows.mockImplementation((news) => other.otherWindows$.next(news));
  await page.outbox.dismiss(page.outbox.items$.value[0]?.id ?? "");
  await vi.waitFor(() => expect(other.outbox.items$.value).toEqual([]));
  // A third page reads storage alone, so it shows that the item was deleted there and not just
  // hidden in the two windows.
  const next = await openPage({ "inbox:one": [A] });
  await next.outbox.start();
  expect(next.outbox.items$.value).toEqual([]);
});

test("what somebody wrote who logs out is marked in every window and at the next visit, and still sent", async () => {
  const [page, other] = [await openPage({ "inbox:one": [A] }), await openPage({ "inbox:one": [A] })];
  page.tellOtherWindows.mockImplementation((news) => other.otherWindows$.next(news));
  await page.publish(note(), ["inbox:one"]);
  // Ben's note is the counterpart: it must stay unmarked throughout.
  await page.publish(person("ben").sign({ kind: 1 }), ["inbox:one"]);
  await other.outbox.start();
  page.outbox.concealItemsOf(ada.pubkey);
  const marked = ({ outbox }: typeof page) =>
    outbox.items$.value.filter(({ authorLeft }) => authorLeft).map(({ event }) => event.pubkey);
  await vi.waitFor(() => expect([marked(page), marked(other)]).toEqual([[ada.pubkey], [ada.pubkey]]));
  // This window now saves the item too, and must not write over the mark with a copy that lacks
  // it.
  await other.answer(A, { ok: false, message: "Timeout" });
  await vi.waitFor(async () => {
    // Each try is a whole new visit, because a page reads the stored items as it starts.
    const next = await openPage({ "inbox:one": [A] }); // the mark is stored a moment after it shows
    await next.outbox.start();
    expect(marked(next)).toEqual([ada.pubkey]);
    expect(next.outbox.items$.value).toHaveLength(2);
  });
});

test("private events never enter the queue", async () => {
  const page = await openPage({ "fallback-relays": [A] });
  const coordinate = `30617:${ada.pubkey}:vault` as const;
  const issue = ada.sign({ kind: 1621, tags: [["a", coordinate]] });
  const registry = await import("@/device/private-repository-registry");
  registry.markPrivateCoordinate(coordinate);
  await page.outbox.publish(issue, ["fallback-relays", coordinate]);
  // Only the repository's own group is passed on; the public fallback relays are left out.
  expect(page.publishPrivately).toHaveBeenCalledWith(issue, [coordinate]);
  // With no coordinate among the groups there is nowhere private to send it, so publishing fails
  // instead of falling back to public relays.
  await expect(page.outbox.publish(issue, ["fallback-relays"])).rejects.toThrow(
    "missing its repository coordinate",
  );
  expect([page.outbox.items$.value, page.sentTo()]).toEqual([[], []]);
});
