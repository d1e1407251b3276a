/*
 * Runs the notifications model against an event store in memory and checks the items it shows to
 * one person. Tests add events or push a new read state, the subscription keeps the newest result
 * in `latest`, and `expect.poll` waits for it, because the result comes some time after the
 * change. Store and read state are new for each test, but deletion tombstones and remembered
 * wallet services belong to their modules and aren't reset here.
 */
import "fake-indexeddb/auto";
import { EventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { generateSecretKey } from "nostr-tools/pure";
import { BehaviorSubject, of, type Subscription } from "rxjs";
import { afterEach, beforeEach, expect, it } from "vitest";
import { sampleZapReceipt } from "@/events/discussion/sample-zap";
import { sampleEvent } from "@/events/sample-event";
import { rememberWalletService } from "@/identity/wallet/zap-standing";
import { unixNow } from "@/lib/newest-first";
import { deletionTombstones } from "@/nostr/event-store";
import { person } from "../../../world/people";
import type { NotificationReadState } from "../read-state/read-state";
import { type Notifications, NotificationsModel } from "./notifications-model";

const [ME, BEN, CLEO] = ["a", "b", "c"].map((letter) => letter.repeat(64)) as [string, string, string];
const GARDEN = `30617:${ME}:garden` as const;
const SHED = `30617:${ME}:shed` as const;

let store: EventStore;
let readState$: BehaviorSubject<NotificationReadState>;
let latest: Notifications | undefined;
let reading: Subscription;

beforeEach(() => {
  store = new EventStore();
  // The events name made-up authors, and one receipt gets another pubkey after it was signed, so a
  // check of signatures would keep them out.
  store.verifyEvent = () => true;
  readState$ = new BehaviorSubject<NotificationReadState>({ rb: 0, ri: [], ab: 0, ai: [] });
  latest = undefined;
  const model = store.model(
    NotificationsModel,
    ME,
    readState$,
    of([GARDEN, SHED]),
    of(new Set<string>()),
    of([]),
  );
  reading = model.subscribe((notifications) => {
    latest = notifications;
  });
});
afterEach(() => reading.unsubscribe());

function add(event: NostrEvent): NostrEvent {
  store.add(event);
  return event;
}
/**
 * Both tags name the person, so whatever is said this way addresses them. Events that must not do
 * so, or that must name another author, are built with sampleEvent instead.
 */
const say = (kind: number, pubkey: string, ...tags: string[][]) =>
  add(sampleEvent({ kind, pubkey, tags: [...tags, ["p", ME], ["P", ME]] }));
/**
 * Fits comments and statuses alike: the first carry their root in K and E, the second in an e tag
 * marked as root.
 */
const answer = (item: NostrEvent) => [
  ["K", String(item.kind)],
  ["E", item.id],
  ["e", item.id, "", "root"],
];
/**
 * Undefined until the model has given its first result, which the polls simply wait out.
 */
const shown = () => latest?.items.map(({ rootId, events }) => [rootId, events.map(({ id }) => id)]);

it("tells nothing more of an item once its author has deleted it", async () => {
  const author = person("grace");
  const standing = say(1621, BEN, ["a", GARDEN]);
  const deleted = author.sign({ kind: 1621, tags: [["a", GARDEN]] });
  deletionTombstones.add(author.sign({ kind: 5, tags: [["e", deleted.id]] }));
  // For a comment only P tags tell who may have deleted the root. So P names the author here, and
  // the person is addressed by p alone.
  const scope = [...answer(deleted), ["P", author.pubkey], ["p", ME]];
  add(sampleEvent({ kind: 1111, pubkey: BEN, tags: scope }));
  await expect.poll(shown).toEqual([[standing.id, [standing.id]]]);

  // Whoever is named beside the author may claim the same before the item is there.
  const [late, mentioned] = [sampleEvent({ kind: 1621, pubkey: BEN }), person("hiro")];
  deletionTombstones.add(mentioned.sign({ kind: 5, tags: [["e", late.id]] }));
  // For a status every p tag counts as a possible author, so Hiro's deletion hides this thread at
  // first. Once the item is in the store, it is found there and no deletion is looked up.
  const closing = say(1632, BEN, ...answer(late), ["p", mentioned.pubkey]);
  add(late);
  await expect.poll(shown).toContainEqual([late.id, [closing.id]]);
});

it("gathers by thread what others say to somebody, and what of it is unread", async () => {
  const issue = say(1621, ME, ["a", GARDEN]);
  const comment = say(1111, BEN, ...answer(issue));
  const closing = say(1632, CLEO, ...answer(issue)); // may not close it
  const ownAnswer = say(1111, ME, ...answer(issue));
  const request = say(1618, BEN, ["a", GARDEN]);
  const merging = say(1631, BEN, ...answer(request)); // its author may
  const theirs = add(sampleEvent({ kind: 1621, pubkey: CLEO, tags: [["a", GARDEN]] }));
  // Cleo didn't open the request, so she may neither update nor close it. Naming an issue of her
  // own in a further tag must not give her that right.
  const foreign = [1619, 1624].map((kind) => say(kind, CLEO, ...answer(request), ["e", theirs.id]));
  await expect.poll(shown).toEqual([
    [request.id, [merging.id, request.id]],
    [issue.id, [comment.id]],
  ]);
  expect([closing, ownAnswer, ...foreign].some(({ id }) => JSON.stringify(shown()).includes(id))).toBe(false);
  // Threads are counted, not events: three events are unread here, in two threads.
  expect(latest?.unreadCount).toBe(2);

  // The comment is read because it isn't later than `rb`. The two events of the request are later
  // and stay unread, but they are archived, which takes their thread out of the count.
  readState$.next({ rb: comment.created_at, ri: [], ab: 0, ai: [request.id, merging.id] });
  await expect.poll(() => latest?.unreadCount).toBe(0);
  expect(latest?.items).toMatchObject([
    { unreadEventIds: [request.id, merging.id], archived: true },
    { unread: false, archived: false },
  ]);

  // The issue is still in the store, but it is the person's own and tells them nothing, so its
  // thread goes with the last event by somebody else.
  store.remove(comment);
  await expect.poll(shown).toEqual([[request.id, [merging.id, request.id]]]);
});

it("moves an answer to its thread once what it answers is there", async () => {
  const patch = sampleEvent({ kind: 1617, pubkey: ME });
  const second = sampleEvent({ kind: 1617, pubkey: ME, tags: [["e", patch.id, "", "reply"]] });
  const reply = say(1622, BEN, ["e", second.id, "", "root"]);
  // This has to be seen before the second patch arrives, or the test would not show that the
  // thread changes. The first patch is never added: its id is known from the second one's tag, and
  // that is enough for a key.
  await expect.poll(shown).toEqual([[second.id, [reply.id]]]);
  add(second);
  await expect.poll(shown).toEqual([[patch.id, [reply.id]]]);
});

it("keeps no thread at the top for an answer dated ahead, and waits with those from years to come", async () => {
  const [old, recent] = [say(1621, BEN), say(1621, BEN)];
  const answerAt = (created_at: number) =>
    add(sampleEvent({ kind: 1111, pubkey: CLEO, created_at, tags: [...answer(old), ["P", ME]] }));
  // In unix seconds this lies in the year 2096, so the answer is left out altogether.
  answerAt(4e9);
  const fromTomorrow = answerAt(unixNow() + 86_400); // or this device's clock is behind
  // Tomorrow's answer is shown and comes first within its thread, yet it doesn't lift that thread
  // above the more recent one.
  await expect.poll(shown).toEqual([
    [recent.id, [recent.id]],
    [old.id, [fromTomorrow.id, old.id]],
  ]);
});

it("gathers stars and zaps by repository", async () => {
  const star = (pubkey: string, content: string, coordinate: string) =>
    add(
      sampleEvent({
        kind: 7,
        pubkey,
        content,
        tags: [
          ["k", "30617"],
          ["a", coordinate],
        ],
      }),
    );
  const first = star(BEN, "+", GARDEN);
  // Neither this dislike nor the person's own star on the next line may appear in the result.
  star(CLEO, "-", GARDEN);
  star(ME, "+", GARDEN);
  const other = star(BEN, "🌱", SHED);
  const target = { id: "e".repeat(64), pubkey: ME, coordinate: GARDEN };
  const sender = generateSecretKey();
  // Each receipt is rounded down to whole sats before they are added up: 5 + 0 + 2 = 7, where the
  // sum of 8400 millisats would give 8.
  const zaps = [5500, 900, 2000].map((millisats) => add(sampleZapReceipt({ sender, target, millisats })));
  const forged = add({ ...sampleZapReceipt({ sender, target, millisats: 9_000_000 }), pubkey: CLEO });
  // These are the two repositories with stars. The zaps are in the store already, but none is
  // confirmed yet.
  await expect.poll(shown).toHaveLength(2);
  // Nothing says that anybody was paid before the recipient's wallet service does.
  rememberWalletService({ person: ME, address: "", askedAt: 0, keys: [zaps[0]?.pubkey ?? ""] });
  // One remembered key confirms all three receipts. The forged one bears Cleo's key and stays out,
  // as would show at once in the total.
  await expect.poll(shown).toEqual([
    [`zaps:${GARDEN}`, zaps.map(({ id }) => id).reverse()],
    [`stars:${SHED}`, [other.id]],
    [`stars:${GARDEN}`, [first.id]],
  ]);
  expect(latest?.items[0]).toMatchObject({ totalSats: 7 });
  expect(JSON.stringify(latest)).not.toContain(forged.id);
});
