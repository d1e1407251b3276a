/*
 * Holds `fetchLog` to its two limits, on size and on silence, with a stubbed `fetch` in place of a
 * host.
 */
import { afterEach, expect, it, vi } from "vitest";
import { fetchLog } from "./fetch-log";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("reads no log without end, and waits for no host that falls silent", async () => {
  // Adds 1 MiB whenever asked and never closes, so only the 16 MiB limit can end the reading.
  const endless = new ReadableStream<Uint8Array>({
    pull: (stream) => stream.enqueue(new Uint8Array(1024 ** 2)),
  });
  vi.stubGlobal("fetch", async () => new Response(endless));
  expect(await fetchLog("https://logs.example/1", new AbortController().signal)).toBeUndefined();

  vi.useFakeTimers();
  vi.stubGlobal(
    "fetch",
    async (_url: string, { signal }: RequestInit) =>
      new Response(
        new ReadableStream({
          start: (stream) => signal?.addEventListener("abort", () => stream.error(signal.reason)),
        }),
      ),
  );
  const silent = fetchLog("https://logs.example/2", new AbortController().signal);
  // Attached before the clock moves: otherwise the promise would reject with nobody listening,
  // which Vitest reports as an error.
  const outcome = expect(silent).rejects.toThrow("the host stopped answering");
  await vi.advanceTimersByTimeAsync(20_000);
  await outcome;
});
