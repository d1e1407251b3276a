/*
 * Exercises growing subscriptions against relays that the tests start and steer themselves. The
 * follow helper opens one subscription on one relay and hands back a way to add chunks together
 * with what was heard, how far reading got and how it failed. Most checks then compare the events
 * that arrive with the requests the relay received. Arrival takes time, so it is polled for, while
 * misuse of a chunk is expected to fail at once.
 */
import { BehaviorSubject, of, Subject } from "rxjs";
import { expect, it, vi } from "vitest";
import { person } from "@/../world/people";
import { unixNow } from "@/lib/newest-first";
import { startPool, startRelay, type TestRelay } from "../test-relays";
import type { AdditiveFilterChunk } from "./filter-chunks";
import { type AdditiveSubscriptionOptions, resilientAdditiveSubscription } from "./growing-subscription";
import { RelayProgress } from "./relay-progress";
import { RelayReader } from "./relay-reader";

const [ada, ben] = [person("ada"), person("ben")];
const now = unixNow();
/**
 * The age is in seconds before now, and the content repeats name and age, so "ada 5000" tells a
 * test which event arrived.
 */
const note = (author: typeof ada, age: number) =>
  author.sign({ kind: 1, created_at: now - age, content: `${author.name} ${age}` });
/**
 * The key is the author's name alone. Calling this twice for one person gives the same chunk,
 * while the same key with other filters is a conflict.
 */
const notesBy = (author: typeof ada): AdditiveFilterChunk => ({
  key: author.name,
  filters: [{ kinds: [1], authors: [author.pubkey] }],
  deltaSafe: true,
});

/** What the relay was asked to read from the start; what it is followed for has a limit. */
const asked = (relay: TestRelay) =>
  relay.requests().filter((filters) => filters.every(({ limit }) => limit === undefined));

function follow(relay: TestRelay, initial: AdditiveFilterChunk[], options: AdditiveSubscriptionOptions = {}) {
  const additions$ = new Subject<AdditiveFilterChunk>();
  // A set, because an event may come both from the request that reads the history and from the one
  // that follows the relay.
  const heard = new Set<string>();
  const progress = new RelayProgress();
  const failure = vi.fn();
  resilientAdditiveSubscription(
    startPool(),
    [relay.url],
    { initial, additions$ },
    { retryDelay: 10, progress, ...options },
  ).subscribe({
    next: (event) => heard.add(event.content),
    error: ({ message }) => failure(message),
  });
  return { add: (chunk: AdditiveFilterChunk) => additions$.next(chunk), heard, progress, failure };
}

it("asks for what is added beside what runs, and for nothing twice", async () => {
  const relay = await startRelay(note(ada, 5000), note(ben, 5000));
  const { add, heard } = follow(relay, [notesBy(ada)]);
  await expect.poll(() => [...heard]).toEqual(["ada 5000"]);
  add(notesBy(ben));
  // The same clauses as ada's first chunk, written differently: the doubled pubkey, the order of
  // the fields and the undefined since all vanish in the canonical text. The chunk therefore
  // counts as known, and nothing is sent.
  add({ ...notesBy(ada), filters: [{ authors: [ada.pubkey, ada.pubkey], kinds: [1], since: undefined }] });
  await expect.poll(() => heard).toContain("ben 5000");
  relay.relay.publish(note(ben, 4000)); // signed long ago
  await expect.poll(() => heard).toContain("ben 4000");
  expect(asked(relay)).toEqual([notesBy(ada).filters, notesBy(ben).filters]);
});

it("asks for the whole history of what was added while the relay was away", async () => {
  const relay = await startRelay(note(ada, 5000), note(ben, 5000));
  const { add, heard } = follow(relay, [notesBy(ada)]);
  await expect.poll(() => heard).toContain("ada 5000");
  relay.relay.down = true;
  relay.relay.dropConnections();
  // Gives the subscription time to notice the lost connection before the next chunk joins.
  await new Promise((resolve) => setTimeout(resolve, 20));
  add(notesBy(ben));
  // Longer than the 25 ms for which new chunks are gathered by default, so ben's chunk is handed
  // on while the relay is still down.
  await new Promise((resolve) => setTimeout(resolve, 50));
  relay.relay.down = false;

  await expect.poll(() => heard).toContain("ben 5000");
  expect(asked(relay)).toEqual([notesBy(ada).filters, notesBy(ben).filters]);
});

it("doesn't take the answer to what was added for the rest of a history", async () => {
  const notes = Array.from({ length: 30 }, (_, i) => note(ada, 5000 + i));
  const relay = await startRelay(note(ben, 5000), ...notes);
  // Of ada's 30 notes the first answer holds 20. The other 10 need a request with until, which the
  // next line has refused, so her history stays unread.
  relay.relay.conduct.maxPage = 20;
  relay.relay.conduct.refuseRequest = ([filter]) => (filter?.until ? "blocked: no history" : undefined);
  const { add, heard, progress } = follow(relay, [{ ...notesBy(ada), allPages: true }]);
  await expect.poll(() => progress.reading).toBe("unread");
  add(notesBy(ben));
  await expect.poll(() => heard).toContain("ben 5000");
  await expect.poll(() => relay.openRequests().now).toBe(1); // all is read, and followed
  // Ben's answer was complete, but only the first read of a relay is given the progress, so it
  // can't turn ada's "unread" into "read".
  expect(progress.reading).toBe("unread");
});

it("keeps the number of open requests small however often it grows", async () => {
  const relay = await startRelay(...Array.from({ length: 30 }, (_, i) => note(person(`writer ${i}`), 5000)));
  // With 1 ms of gathering and 4 ms between the chunks, they go out one by one instead of as a
  // single batch.
  const { add, heard } = follow(relay, [notesBy(ada)], { deltaBufferTime: 1 });
  for (let i = 0; i < 30; i++) {
    add(notesBy(person(`writer ${i}`)));
    await new Promise((resolve) => setTimeout(resolve, 4));
  }
  // Ada has no notes on this relay, so the 30 are one for each writer.
  await expect.poll(() => heard.size).toBe(30);
  relay.relay.publish(note(person("writer 7"), 0));
  await expect.poll(() => heard).toContain("writer 7 0");
  expect(relay.openRequests().most).toBeLessThanOrEqual(6);
});

it("follows what joins last, however much joined before", async () => {
  const relay = await startRelay();
  const notes = (topics: string[]) => [{ kinds: [1], "#t": topics }];
  const reader = new RelayReader(startPool(), relay.url, notes, {});
  const heard: string[] = [];
  const read = (topics: string[]) => reader.read(topics).subscribe(({ content }) => heard.push(content));
  // As many topics as MAX_KEYS allows in one LiveTail. The second list has other names, so no key
  // is shared, and a tail that follows either list can take "new" only if an earlier key gives
  // way.
  const thousands = Array.from({ length: 1500 }, (_, i) => `${i}`);
  const readers = [thousands, thousands.map((topic) => `old ${topic}`), ["new"]].map(read);
  await expect.poll(() => relay.openRequests().now).toBe(2);
  relay.relay.publish(ada.sign({ kind: 1, content: "news", tags: [["t", "new"]] }));
  await expect.poll(() => heard).toContain("news");
  for (const each of readers) each.unsubscribe();
});

it("asks with few filters, and for no more than with many", async () => {
  const relay = await startRelay();
  // These chunks don't declare deltaSafe, which is allowed only because they are all there from
  // the start.
  const chunk = (coordinate: string, ...commits: string[]) => ({
    key: `${coordinate}|${commits}`,
    filters: [{ kinds: [1618], "#a": [coordinate], ...(commits.length > 0 && { "#c": commits }) }],
  });
  const others = [chunk("x"), chunk("y"), chunk("z", "c3")];
  // Joining by "#a" first merges the bare x and y. Joining by "#c" then turns x|c1 and x|c2 into x
  // with c1 and c2, which differs from the y filter in "#a" only, so the second round over the
  // lists merges those two. The filter of z stays alone: joined with the others it would also ask
  // for x with c3.
  follow(relay, [chunk("x", "c1"), chunk("x", "c2"), chunk("y", "c2", "c1"), ...others, notesBy(ada)]);
  await expect.poll(() => relay.requests().length).toBeGreaterThan(0);
  expect(relay.requests()[0]).toEqual([
    { kinds: [1618], "#a": ["x", "y"], "#c": ["c1", "c2"] },
    { kinds: [1618], "#a": ["x", "y"] },
    { kinds: [1618], "#a": ["z"], "#c": ["c3"] },
    ...notesBy(ada).filters,
  ]);
});

it("waits for no relay that joins before there is anything to ask", async () => {
  const relay = await startRelay(note(ada, 0));
  const { heard, add, progress } = follow(relay, []);
  // Checked without polling: with no chunk to ask for, the relay counts as read as soon as it is
  // followed.
  expect(progress.reading).toBe("read");
  add(notesBy(ada));
  await expect.poll(() => heard).toContain("ada 0");
});

it.each([
  [{ ...notesBy(ada), filters: notesBy(ben).filters }, 'chunk "ada" was reused with different clauses'],
  [{ ...notesBy(ben), deltaSafe: false }, 'chunk "ben" must declare deltaSafe: true to be added after'],
  [{ ...notesBy(ben), filters: [{ since: 1 }] }, 'chunk "ben" is declared deltaSafe but uses "since"'],
  [{ ...notesBy(ben), filters: [{ ids: ["ab"] }] }, 'chunk "ben" is declared deltaSafe but uses prefix ids'],
  [{ ...notesBy(ben), filters: [] }, 'chunk "ben" has no clauses'],
  [{ ...notesBy(ben), key: "" }, "chunk keys must not be empty"],
])("fails when a chunk is misused: %#", async (chunk, message) => {
  const { add, failure } = follow(await startRelay(), [notesBy(ada)]);
  add(chunk);
  // No polling here either: the chunk is checked before any gathering, so the error arrives while
  // add is still running.
  expect(failure).toHaveBeenCalledWith(expect.stringContaining(message));
});

it("follows a changing list of relays", async () => {
  const [first, second] = [await startRelay(note(ada, 1)), await startRelay(note(ada, 2))];
  const relays = new BehaviorSubject([first.url]);
  const heard: unknown[] = [];
  resilientAdditiveSubscription(startPool(), relays, { initial: [], additions$: of(notesBy(ada)) }).subscribe(
    (event) => heard.push(event.content),
  );
  await expect.poll(() => heard).toContain("ada 1");
  // The second relay joins after the chunk was sent, so it must get it from the list of keys sent
  // so far.
  relays.next([second.url]);
  await expect.poll(() => heard).toContain("ada 2");
  await expect.poll(() => first.openRequests().now).toBe(0);
});
