/*
 * Checks which clone URL is preferred among servers with given latencies or failures, and how the
 * state tracker plans repeated fetches and compares states. The first part feeds each server's
 * past into its tracker and then asks the manager to choose. The second runs on a fake clock, so
 * that ages and pauses come out exact.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { branchRef } from "@/lib/ref-name";
import { CorsProxyResolver } from "../wire/cors-proxy";
import { CloneUrlManager } from "./clone-url-tracker";
import { RepositoryStateTracker, repositoryStateSnapshotsEqual } from "./repository-state-tracker";

/**
 * A list holds the latencies of successful answers in milliseconds, oldest first.
 */
type Server = "untested" | "error" | "permanent-failure" | number[];

describe("the preferred server", () => {
  test.each<[string, Record<string, Server>, string | undefined, string | undefined]>([
    ["stays until another is more than twice as fast", { a: [100, 100], b: [60] }, "a", "a"],
    ["gives way to one that is", { a: [100, 100], b: [60], c: [40] }, "a", "c"],
    ["is judged by its last five answers", { a: [900, 10, 10, 10, 10, 10], b: [6] }, "a", "a"],
    ["is the fastest at first", { a: [30], b: [20], c: "untested" }, undefined, "b"],
    ["is replaced when it fails", { a: "error", b: [500] }, "a", "b"],
    ["may be untested rather than failing", { a: "error", b: "untested" }, "a", "b"],
    ["may fail while there is hope", { a: "permanent-failure", b: "error" }, undefined, "b"],
    ["is none when all have failed for good", { a: "permanent-failure" }, "a", undefined],
  ])("%s", (_name, servers, winner, expected) => {
    const manager = new CloneUrlManager(new CorsProxyResolver(null), Object.keys(servers));
    for (const [url, server] of Object.entries(servers)) {
      const tracker = manager.get(url);
      if (Array.isArray(server)) for (const latency of server) tracker?.recordOperationSuccess(latency);
      else if (server !== "untested") tracker?.recordFailure(server, "down", "network");
    }
    expect(manager.selectBestUrl(winner)).toBe(expected);
  });
});

describe("servers that lag behind the signed state", () => {
  const state = (secondsAgo: number, ...refs: string[]) => ({
    refs: refs.map((name) => ({ name: branchRef(name), commitId: `${name} commit` })),
    createdAt: Math.floor(Date.now() / 1000) - secondsAgo,
  });
  beforeEach(() => {
    vi.useFakeTimers();
  });
  afterEach(() => {
    vi.useRealTimers();
  });

  test("are asked again after ever longer pauses, as long as the state is recent", () => {
    const tracker = new RepositoryStateTracker();
    const pauses: number[] = [];
    const plan = () => {
      tracker.scheduleBackoffFetch(() => {});
      if (tracker.retryAt) pauses.push(tracker.retryAt - Date.now());
      // Lets the planned fetch come due before the next one is planned.
      vi.runAllTimers();
    };
    tracker.currentState = state(0);
    for (let i = 0; i < 4; i++) plan();
    tracker.resetBackoff();
    plan();
    expect(pauses).toEqual([2000, 4000, 8000, 16_000, 2000]);
    // At this age `retryAt` is unset after the call, so no sixth pause is added.
    tracker.currentState = state(301);
    plan();
    expect(pauses).toHaveLength(5);
  });

  test("are told by their refs and their time", () => {
    // The clock stands still between the two calls, so only the order of the refs differs.
    const [first, second] = [state(0, "a", "b"), state(0, "b", "a")];
    expect(repositoryStateSnapshotsEqual(first, second)).toBe(true);
    expect(repositoryStateSnapshotsEqual(first, { ...second, createdAt: 1 })).toBe(false);
    expect(repositoryStateSnapshotsEqual(undefined, null)).toBe(false);
  });
});
