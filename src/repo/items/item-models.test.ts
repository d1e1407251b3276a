/*
 * Checks the list models and the single-item models against a store of sample events: which items
 * are listed, whose status events count, and how answers change as events come and go. The add
 * helper fills the store, follow subscribes to a model and returns a getter for its latest value,
 * and brief cuts a list down to what is compared. Each test has a new store, and the subscriptions
 * gathered in running end after it.
 */
import "fake-indexeddb/auto";
import { EventStore } from "applesauce-core/event-store";
import type { NostrEvent } from "nostr-tools/pure";
import { BehaviorSubject, EMPTY, type Observable, type Subscription } from "rxjs";
import { afterEach, beforeEach, expect, it } from "vitest";
import { announcement, repositoryOf } from "@/events/authority/test-announcements";
import { sampleEvent } from "@/events/sample-event";
import type { ItemSummary } from "@/events/threads/current-item-state";
import {
  IssueListModel,
  ItemStatusModel,
  type ListedItems,
  PrListModel,
  ValidStatusEventIdsModel,
} from "./item-models";

const [ADA, BEN, CLEO, DAN] = ["a", "b", "c", "d"].map((letter) => letter.repeat(64)) as [
  string,
  string,
  string,
  string,
];
const GARDEN = `30617:${ADA}:garden` as const;
const FORK = `30617:${BEN}:garden` as const;
/**
 * The two announcements name each other as maintainers, which makes Ada and Ben members of one
 * repository under two coordinates. Cleo and Dan stay outsiders.
 */
const { roleHistory } = repositoryOf(
  ADA,
  announcement(ADA, "maintainers B"),
  announcement(BEN, "maintainers A"),
);

let store: EventStore;
const running: Subscription[] = [];
beforeEach(() => {
  store = new EventStore();
  // Lets sample events in without a check of their signatures.
  store.verifyEvent = () => true;
});
afterEach(() => {
  // Taking everything out with splice also empties the array, so the next test starts with no old
  // subscriptions.
  for (const subscription of running.splice(0)) subscription.unsubscribe();
});

function add(kind: number, pubkey: string, created_at: number, ...tags: string[][]): NostrEvent {
  const event = sampleEvent({ kind, pubkey, created_at, tags });
  store.add(event);
  return event;
}
const about = (item: NostrEvent) => ["e", item.id, "", "root"];

function follow<T>(values: Observable<T>): () => T | undefined {
  let latest: T | undefined;
  running.push(
    values.subscribe((value) => {
      latest = value;
    }),
  );
  return () => latest;
}
const brief = (listed: ListedItems<ItemSummary> | undefined) =>
  listed?.items.map(({ id, status, commentCount }) => [id, status, commentCount]);

it("lists the issues of all members' coordinates, with what is said about each, as it changes", async () => {
  const old = add(1621, CLEO, 100, ["a", GARDEN]);
  // Refers to the repository only as a mention, so the expected list leaves it out.
  add(1621, CLEO, 100, ["a", GARDEN, "", "mention"]);
  const issues = follow(store.model(IssueListModel, [GARDEN, FORK], roleHistory));
  await expect.poll(() => brief(issues())).toEqual([[old.id, "open", 0]]);

  const theirs = add(1621, DAN, 200, ["a", FORK]);
  add(1111, DAN, 300, ["E", old.id], ["e", old.id]);
  add(1632, DAN, 400, about(old)); // neither a member nor the author
  // Ben's status counts for an issue at either coordinate. Dan's at 400 does not, so the older
  // issue stays open and gains only the one comment.
  const closing = add(1632, BEN, 500, about(theirs));
  await expect
    .poll(() => brief(issues()))
    .toEqual([
      [theirs.id, "closed", 0],
      [old.id, "open", 1],
    ]);

  const itemOf = ({ id }: NostrEvent) => issues()?.items.find((item) => item.id === id);
  const unchanged = itemOf(old);
  store.remove(closing);
  await expect.poll(() => itemOf(theirs)?.status).toBe("open");
  expect(itemOf(old) === unchanged).toBe(true); // lists draw only what changed
  store.remove(theirs);
  await expect.poll(() => issues()?.items.length).toBe(1);
});

it("lists pull requests and the first patches of series", async () => {
  const patch = (created_at: number, ...marks: string[]) =>
    add(1617, CLEO, created_at, ["a", GARDEN], ...marks.map((mark) => ["t", mark]));
  // Only this one begins a series: the next has no root mark, and the last two are marked as
  // revisions, in both spellings.
  const first = patch(100, "root");
  patch(100);
  patch(100, "root", "root-revision");
  patch(100, "root", "revision-root");
  const pr = add(1618, CLEO, 200, ["a", GARDEN], ["branch-name", "x"]);
  const prs = follow(store.model(PrListModel, [GARDEN], roleHistory));
  const kinds = () => prs()?.items.map(({ id, itemType, lastActivityAt }) => [id, itemType, lastActivityAt]);
  await expect.poll(kinds).toEqual([
    [pr.id, "pr", 200],
    [first.id, "patch", 100],
  ]);
  // An update counts as activity: it lifts the patch from 100 to 300, above the pull request at
  // 200.
  add(1619, CLEO, 300, ["E", first.id]);
  await expect.poll(kinds).toEqual([
    [first.id, "patch", 300],
    [pr.id, "pr", 200],
  ]);
});

it("judges a single item by the first repository known of those it names, and knows of its deletion", async () => {
  // The order of these tags decides. With no announcement known, only Cleo's own status would
  // count, so the issue is open. Once Ben's fork is known, his 1631 resolves it. Garden comes
  // before the fork, so once it is known Ada's 1632 closes the issue, and Ben's status no longer
  // counts although it is newer, at 300 against 200.
  const item = add(1621, CLEO, 100, ["a", `30617:${DAN}:lost`], ["a", GARDEN], ["a", `30617:${BEN}:fork`]);
  const closing = add(1632, ADA, 200, about(item));
  add(1631, BEN, 300, about(item));
  const evidence = new BehaviorSubject<readonly NostrEvent[]>([]);
  const status = follow(store.model(ItemStatusModel, item, evidence));
  const valid = follow(store.model(ValidStatusEventIdsModel, [item.id, "e".repeat(64)], evidence));
  expect(status()?.status).toBe("open");
  expect([...(valid() ?? [])]).toEqual([]);

  add(30617, BEN, 50, ["d", "fork"]);
  await expect.poll(() => status()?.status).toBe("resolved");
  add(30617, ADA, 50, ["d", "garden"]);
  await expect.poll(() => status()?.status).toBe("closed");
  expect([...(valid() ?? [])]).toEqual([closing.id]);

  const byStranger = sampleEvent({ kind: 5, pubkey: DAN, created_at: 300, tags: [["e", item.id]] });
  evidence.next([byStranger]);
  expect(status()?.status).toBe("closed");
  // A deletion holds only when it comes from the item's author, here Cleo. The copy gets its own
  // id so that the two remain different events.
  evidence.next([byStranger, { ...byStranger, id: "f".repeat(64), pubkey: CLEO }]);
  expect(status()?.status).toBe("deleted");
});

it("looks for an item where those who speak of it say, however soon a page hears of them", () => {
  const lost = "5e".repeat(32);
  const asked: unknown[] = [];
  store.eventLoader = (pointer) => {
    asked.push(pointer);
    return EMPTY;
  };
  // Subscribed before the index is, so it hears of each event first: the model is then asked about
  // the lost item while the index has not yet taken in the event that names it.
  running.push(store.insert$.subscribe(() => follow(store.model(ValidStatusEventIdsModel, [lost]))));
  follow(store.model(ValidStatusEventIdsModel, ["1d".repeat(32)])); // whatever asks first begins the index
  add(1632, ADA, 1, ["e", lost, "wss://garden.example", "root"], ["p", BEN]);
  // The relay comes from the hint in the "e" tag, and the people are the one tagged and then the
  // author. One entry is expected, so the other id, of which nobody speaks, is not looked for.
  expect(asked).toMatchObject([{ id: lost, relays: ["wss://garden.example"], people: [BEN, ADA] }]);
});
