// @vitest-environment jsdom
import "fake-indexeddb/auto";
import "@/nostr/test-bytes";
import { cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, it, vi } from "vitest";
import { gitIndexRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { dnsIdentityLoader } from "@/identity/names/nip05-loader";
import { eventStore } from "@/nostr/event-store";
import { startRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { useIdentityVerifications } from "./use-identity-verifications";

afterEach(cleanup);

// Mallory's profile names an address at the host example, while the only domain asked about is
// git.example. Fetching from the first fails for good, yet the reading must still end as "read",
// because readingOf counts failures only at addresses that the domains themselves give, not at
// those a profile claims.
it("leaves nothing open because a signer claims an address that never answers", async () => {
  const mallory = person("mallory");
  const relay = await startRelay(mallory.sign({ kind: 0, content: JSON.stringify({ nip05: "_@example" }) }));
  for (const setting of [gitIndexRelaysSetting, lookupRelaysSetting]) setting.next([relay.url]);
  const fetch = vi.fn(async (address: string) => {
    if (new URL(address).hostname === "example") throw new TypeError("Failed to fetch");
    return new Response('{"names":{}}');
  });
  vi.stubGlobal("fetch", fetch);
  // The loader carries a fetch of its own, so it is replaced along with the global one.
  dnsIdentityLoader.fetch = fetch as typeof globalThis.fetch;

  const { result } = renderHook(() => useIdentityVerifications([mallory.pubkey], ["git.example"]));
  await expect.poll(() => result.current.reading).toBe("read");
  // Without this the test would also pass if the claimed address had never been asked.
  expect(fetch).toHaveBeenCalledWith(expect.stringContaining("//example/"), expect.anything());
});

it("comes to an end while a signer goes on changing their profile and the git service hangs", async () => {
  const relay = await startRelay();
  for (const setting of [gitIndexRelaysSetting, lookupRelaysSetting]) setting.next([relay.url]);
  // Taken before the spy is set, since a mock that called AbortSignal.timeout would call itself
  // without end. Dividing by 8 makes a limit of 8,000 ms pass in 1,000.
  const { timeout } = AbortSignal;
  vi.spyOn(AbortSignal, "timeout").mockImplementation((ms) => timeout.call(AbortSignal, ms / 8));
  // Never answers, and rejects only once the caller's signal aborts, as a hanging service would.
  vi.stubGlobal(
    "fetch",
    (_: string, { signal }: RequestInit = {}) =>
      new Promise((_, reject) => signal?.addEventListener("abort", () => reject(signal.reason))),
  );
  const restless = person("restless");
  const { result } = renderHook(() => useIdentityVerifications([restless.pubkey], ["git.host.example"]));
  let count = 0;
  const changeProfile = () => {
    // Goes round by the count before it is raised: 0 gives the first address, 1 the second, 2 the
    // third, 3 the first again. The created_at below is one higher each time, so every profile
    // replaces the one before it.
    const nip05 = ["_@example", "_@host.example", "nobody"][count % 3];
    eventStore.add(restless.sign({ kind: 0, created_at: ++count, content: JSON.stringify({ nip05 }) }));
    return result.current.reading;
  };
  // Each poll also publishes another profile, so the changes go on until the end. It is "partly"
  // because the domain's own address ran into its time limit.
  await expect.poll(changeProfile, { interval: 5, timeout: 5_000 }).toBe("partly");
});

it("leaves nothing open because a stranger signs with a thousand keys", async () => {
  const relay = await startRelay();
  relay.relay.conduct.refuseRequest = (filters) =>
    JSON.stringify(filters).length > 65_536 ? "invalid: too long" : undefined;
  for (const setting of [gitIndexRelaysSetting, lookupRelaysSetting]) setting.next([relay.url]);
  // The padding is itself a hex digit, so 160 to 175 (a0 to af) come out like 0 to 15 and 984
  // different keys remain. Each takes 67 characters in JSON with its quotes and comma, about
  // 65,900 in all: one filter with all of them passes the relay's limit of 65,536 and is refused,
  // so "read" is reached only if the keys are split over several.
  const keys = Array.from({ length: 1000 }, (_, i) => i.toString(16).padStart(64, "a"));
  const { result } = renderHook(() => useIdentityVerifications(keys, []));
  await expect.poll(() => result.current.reading, { timeout: 8000 }).toBe("read");
});
