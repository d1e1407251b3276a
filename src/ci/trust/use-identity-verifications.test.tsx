// @vitest-environment jsdom
import "fake-indexeddb/auto";
import "@/nostr/test-bytes";
import { cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, it, vi } from "vitest";
import { gitIndexRelaysSetting, lookupRelaysSetting } from "@/device/settings";
import { dnsIdentityLoader } from "@/identity/names/nip05-loader";
import { startRelay } from "@/nostr/test-relays";
import { person } from "../../../world/people";
import { useIdentityVerifications } from "./use-identity-verifications";

afterEach(cleanup);

it("leaves nothing open because a signer claims an address that never answers", async () => {
  const mallory = person("mallory");
  const relay = await startRelay(mallory.sign({ kind: 0, content: JSON.stringify({ nip05: "_@example" }) }));
  for (const setting of [gitIndexRelaysSetting, lookupRelaysSetting]) setting.next([relay.url]);
  const fetch = vi.fn(async (address: string) => {
    if (new URL(address).hostname === "example") throw new TypeError("Failed to fetch");
    return new Response('{"names":{}}');
  });
  vi.stubGlobal("fetch", fetch);
  dnsIdentityLoader.fetch = fetch as typeof globalThis.fetch;

  const { result } = renderHook(() => useIdentityVerifications([mallory.pubkey], ["git.example"]));
  await expect.poll(() => result.current.reading).toBe("read");
  expect(fetch).toHaveBeenCalledWith(expect.stringContaining("//example/"), expect.anything());
});

it("leaves nothing open because a stranger signs with a thousand keys", async () => {
  const relay = await startRelay();
  relay.relay.conduct.refuseRequest = (filters) =>
    JSON.stringify(filters).length > 65_536 ? "invalid: too long" : undefined;
  for (const setting of [gitIndexRelaysSetting, lookupRelaysSetting]) setting.next([relay.url]);
  const keys = Array.from({ length: 1000 }, (_, i) => i.toString(16).padStart(64, "a"));
  const { result } = renderHook(() => useIdentityVerifications(keys, []));
  await expect.poll(() => result.current.reading, { timeout: 8000 }).toBe("read");
});
