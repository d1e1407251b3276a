/*
 * Covers two helpers: one lets a caller stop waiting for a promise that others share, the other
 * passes an abort from one signal on to a controller.
 */
import { describe, expect, it } from "vitest";
import { linkAbortSignal, raceWithAbort } from "./abort-signals";

describe("waiting for a shared operation", () => {
  it("lets one caller leave while the operation goes on for the others", async () => {
    const shared = new Promise<string>((resolve) => setTimeout(() => resolve("done"), 5));
    const impatient = new AbortController();
    const first = raceWithAbort(shared, impatient.signal);
    const second = raceWithAbort(shared, new AbortController().signal);
    // Aborts only the first caller's signal; the shared promise still resolves after 5 ms for the
    // second.
    impatient.abort(new Error("left the page"));

    await expect(first).rejects.toThrow("left the page");
    await expect(second).resolves.toBe("done");
  });

  it("fails with an abort error when the reason is no error, and at once when it came too late", async () => {
    // The promise has already resolved, yet the aborted signal wins. The reason "stop" is a
    // string, so a proper AbortError takes its place.
    await expect(raceWithAbort(Promise.resolve(1), AbortSignal.abort("stop"))).rejects.toMatchObject({
      name: "AbortError",
      message: "Aborted",
    });
  });

  it("doesn't leave the failure of an abandoned operation unhandled", async () => {
    // Rejects after 1 ms, when its caller has long been turned away; the wait of 5 ms below keeps
    // the test running until then.
    const failing = new Promise((_, reject) => setTimeout(() => reject(new Error("too late")), 1));
    await expect(raceWithAbort(failing, AbortSignal.abort())).rejects.toMatchObject({ name: "AbortError" });
    await new Promise((resolve) => setTimeout(resolve, 5)); // an unhandled rejection would fail the run
  });
});

it("links a controller to an outer signal until the link is removed", () => {
  const outer = new AbortController();
  const linked = new AbortController();
  const unlinked = new AbortController();
  linkAbortSignal(linked, outer.signal);
  // Calls the returned function at once, which removes the link before the outer signal aborts.
  linkAbortSignal(unlinked, outer.signal)();
  outer.abort(new Error("gone"));

  expect(linked.signal.reason).toEqual(new Error("gone"));
  expect(unlinked.signal.aborted).toBe(false);
});
