/*
 * Checks how several windows share the jobs in one localStorage, and that private jobs stay out of
 * it. Each window is a fresh instance of the store's module over the same Map, so jobs pass
 * between windows only through what was written there.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { A, announcement } from "@/events/authority/test-announcements";
import type { MaintainerAnnouncementDeliveryJob } from "./delivery-job";

const stored = new Map<string, string>();

beforeEach(() => {
  stored.clear();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
  return () => vi.unstubAllGlobals();
});

/** The app in a window of its own, over the device's one storage. */
async function openWindow() {
  // Without the reset, the second import would return the first window's store.
  vi.resetModules();
  const { deliveryJobs } = await import("./delivery-job-store");
  const { markEventPrivate } = await import("@/device/private-repository-registry");
  // The store loads on first use; listing makes this window read the storage now, before a later
  // one writes to it.
  deliveryJobs.list();
  return { jobs: deliveryJobs, markEventPrivate };
}

function job(dTag: string): MaintainerAnnouncementDeliveryJob {
  // Loading drops jobs older than seven days, so the times have to be current.
  const now = Date.now();
  return {
    key: dTag,
    accountPubkey: A,
    invitationAnchor: A,
    dTag,
    announcement: announcement(A, "M A", 1000, dTag),
    cloneUrls: [],
    relayUrls: [],
    confirmationRelayUrls: [],
    deliveredRelayUrls: [],
    syncedCloneUrls: [],
    relayErrors: {},
    deliveryAttempt: 0,
    broadcastReceived: false,
    phase: "publishing",
    stateRefs: [],
    createdAt: now,
    updatedAt: now,
  };
}

test("windows keep each other's deliveries", async () => {
  // Both windows have read an empty storage before either adds a job. Adding "site" must therefore
  // merge "docs" in, not write over it.
  const [first, second] = [await openWindow(), await openWindow()];
  first.jobs.add(job("docs"));
  second.jobs.add(job("site"));
  second.jobs.update("site", { phase: "syncing" });
  const reloaded = await openWindow();
  expect(reloaded.jobs.list().map(({ key }) => key)).toEqual(expect.arrayContaining(["docs", "site"]));
});

test("nothing of a private repository is written to the device, or outlives the session", async () => {
  const { jobs, markEventPrivate } = await openWindow();
  const secret = job("secret-plans");
  // Has to come before add, which is where the store asks whether the event is private.
  markEventPrivate(secret.announcement);
  jobs.add(secret);
  jobs.add(job("docs"));
  jobs.update("secret-plans", { phase: "syncing" });
  expect([...stored.values()].join()).not.toContain("secret-plans");
  jobs.forgetPrivate(A);
  expect(jobs.list().map(({ key }) => key)).toEqual(["docs"]);
});
