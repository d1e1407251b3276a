import { expect, it, vi } from "vitest";
import { RelayProgress } from "../subscriptions/relay-progress";
import { OwnListsProgress } from "./own-lists-read-progress";

it("keeps what is read for the signed-in person, and ends what was read for the one before", () => {
  const relay = "wss://relay.example";
  const registry = new OwnListsProgress();
  const signal = vi.fn();
  registry.changes$.subscribe(signal);
  const [first, second] = [new RelayProgress(), new RelayProgress()];
  for (const progress of [first, second]) {
    progress.list([relay]);
    progress.tellsAll(relay);
  }
  const releaseFirst = registry.activate("ada", first);
  expect(registry.get("ada")?.isUpToDate(`${relay}/`)).toBe(true);
  expect(registry.get("ben")).toBeUndefined();
  registry.activate("ben", second);
  expect(first.isUpToDate(relay)).toBe(false);
  releaseFirst();
  expect(registry.get("ben")).toBe(second);

  signal.mockClear();
  second.asks(relay);
  expect(signal).toHaveBeenCalledOnce();
});
