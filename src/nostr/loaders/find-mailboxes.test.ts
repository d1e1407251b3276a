import { NEVER, of, startWith } from "rxjs";
import { expect, it, vi } from "vitest";
import type { Reading } from "../subscriptions/relay-progress";
import { alsoWherePublished } from "./find-mailboxes";

it("waits for other relays than a repository's own, but not for those that are long gone", () => {
  vi.useFakeTimers();
  const told: Reading[] = [];
  const elsewhere$ = NEVER.pipe(startWith<Reading>("loading"));
  const watching = alsoWherePublished(of("read"), elsewhere$, []).subscribe((reading) => told.push(reading));
  expect(told).toEqual(["loading"]);
  vi.advanceTimersByTime(2_000);
  expect(told).toEqual(["loading", "read"]);
  watching.unsubscribe();
  vi.useRealTimers();
});
