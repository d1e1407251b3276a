import { type Observable, of, Subject } from "rxjs";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { getSharedQuery } from "./shared-query";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

it("runs once for all its readers, and a minute beyond the last of them", () => {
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
  read().unsubscribe();
  expect(heard.at(-1)).toBe("while nobody looked");
  expect(run).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(60_000);
  read();
  expect(heard).toHaveLength(3);
  expect(run).toHaveBeenCalledTimes(2);
});

it("runs a query afresh that had ended by itself", () => {
  const run = vi.fn(() => of("empty"));
  const query = getSharedQuery(new Map(), "key", run);
  query.subscribe();
  query.subscribe();
  expect(run).toHaveBeenCalledTimes(2);
});
