/*
 * Checks how queries are shared through a cache: first with plain subjects, then with a growing
 * query against a local relay. What counts is how often the factory runs and what the relay gets
 * asked. The first test fakes the clock, while the last polls a real connection and needs real
 * timers again.
 */
import "fake-indexeddb/auto";
import { EventStore } from "applesauce-core/event-store";
import { BehaviorSubject, type Observable, of, Subject } from "rxjs";
import { afterEach, expect, it, vi } from "vitest";
import { startRelay } from "../test-relays";
import { type ChunkedQuery, getChunkedQuery, getSharedQuery } from "./shared-query";

afterEach(() => vi.useRealTimers());

it("runs once for all its readers, and a minute beyond the last of them", () => {
  vi.useFakeTimers();
  const cache = new Map<string, Observable<string>>();
  const answers = new Subject<string>();
  const run = vi.fn(() => answers);
  const heard: string[] = [];
  const read = () => getSharedQuery(cache, "key", run).subscribe((answer) => heard.push(answer));

  const first = read();
  answers.next("one");
  const second = read();
  expect(heard).toEqual(["one", "one"]);
  first.unsubscribe();
  second.unsubscribe();

  vi.advanceTimersByTime(59_000);
  answers.next("while nobody looked");
  // Reading within the minute stops the countdown, and leaving starts a full one anew.
  read().unsubscribe();
  expect(heard.at(-1)).toBe("while nobody looked");
  expect(run).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(60_000);
  read();
  // The new run has a fresh replay buffer, so this reader hears nothing yet.
  expect(heard).toHaveLength(3);
  expect(run).toHaveBeenCalledTimes(2);
});

it("runs a query afresh that had ended by itself", () => {
  const run = vi.fn(() => of("empty"));
  const query = getSharedQuery(new Map(), "key", run);
  // Completion resets the share at once, without the minute's wait, though the cache still holds
  // the same query.
  query.subscribe();
  query.subscribe();
  expect(run).toHaveBeenCalledTimes(2);
});

it("grows while it runs, and starts again with all that was ever asked", async () => {
  const { url, requests } = await startRelay();
  const [cache, store] = [new Map<string, ChunkedQuery>(), new EventStore()];
  let relays$ = new BehaviorSubject([url]);
  const relaysOfFirstReader = vi.fn(() => relays$);
  const ask = (key: string, tag = key, relaysFactory = relaysOfFirstReader) => {
    const chunk = { key, filters: [{ kinds: [1], "#t": [tag] }], deltaSafe: true };
    return getChunkedQuery(cache, "repository", relaysFactory, [chunk], store);
  };
  // The error sent through the relays below reaches each reader, and without a handler it would be
  // reported as uncaught.
  const read = (query$: Observable<unknown>) => query$.subscribe({ error: () => {} });
  /** What is stored; news are asked for with a limit. */
  const asked = () =>
    requests().flatMap(([filter]) => (filter?.limit === undefined ? [filter?.["#t"]?.join("")] : []));

  read(ask("a"));
  await expect.poll(asked).toEqual(["a"]);
  const relaysOfSecondReader = vi.fn(() => new BehaviorSubject<string[]>([]));
  // The key "a" is known already, so this chunk's other filter is dropped and never reaches the
  // relay.
  read(ask("a", "something else", relaysOfSecondReader));
  read(ask("b", "b", relaysOfSecondReader));
  await expect.poll(asked).toEqual(["a", "b"]);

  relays$.error(new Error("the query ends"));
  relays$ = new BehaviorSubject([url]);
  // With no subscriber the addition itself goes unheard, but the chunk stays in the query's map.
  // The next run takes "a", "b" and "c" from there as its initial chunks and asks for them in one
  // filter.
  const query$ = ask("c"); // nobody listens at the moment
  read(query$);
  await expect.poll(asked).toEqual(["a", "b", "abc"]);
  expect(relaysOfFirstReader).toHaveBeenCalledTimes(2);
  expect(relaysOfSecondReader).not.toHaveBeenCalled();
});
