/*
 * Checks how claimed addresses and servers' answers are read, then runs the real loader on an
 * in-memory IndexedDB. The loader is imported inside the tests because its module reads the
 * device's cache as soon as it is evaluated: what the expiry test saves has to be there before
 * that first import. The last test goes on with the same loader instance and a mocked fetch.
 */
import "fake-indexeddb/auto";
import { IdentityStatus } from "applesauce-loaders/helpers/dns-identity";
import { expect, it, vi } from "vitest";
import { nip05IdentityCache } from "@/device/nip05-identity-cache";
import { unixNow } from "@/lib/newest-first";
import { readClaimedAddress, toIdentityLookupResult } from "./nip05-identity";

const ada = "a".repeat(64);

it.each([
  ["Ada@People.example ", { name: "ada", domain: "people.example" }],
  ["people.example", { name: "_", domain: "people.example" }],
  ["ada@router.example/reboot?now=", undefined], // the browser of each visitor would call it
  ["ada", undefined],
  [undefined, undefined],
])("the profile's %j is asked for as %j", (claimed, address) => {
  expect(readClaimedAddress(claimed)).toEqual(address);
});

// A bare string is not a list and names no relay, entries that are no WebSocket addresses are
// dropped, and of 300 good ones the first 10 stay.
it.each([
  [5, []],
  ["wss://relay.example", []],
  [[5, null, "wss://relay.example/", "https://relay.example"], ["wss://relay.example"]],
  [Array.from({ length: 300 }, (_, i) => `wss://${i}.example`), { length: 10 }],
])("a server that names the relays %j hurts nobody", (relays, named) => {
  const common = { name: "ada", domain: "people.example", checked: 0, status: IdentityStatus.Found } as const;
  const result = toIdentityLookupResult({ ...common, pubkey: ada, relays: relays as string[] });
  expect(result).toMatchObject({ status: "found", relays: named });
});

it("what a domain said long ago no longer counts", async () => {
  const said = (name: string, daysAgo: number) => ({
    [`${name}@people.example`]: {
      name,
      domain: "people.example",
      checked: unixNow() - daysAgo * 86_400,
      status: IdentityStatus.Found as const,
      pubkey: ada,
    },
  });
  // The limit is 30 days, or 2,592,000 seconds: 29 days (2,505,600) stay below it and 31 days
  // (2,678,400) exceed it.
  await nip05IdentityCache.save({ ...said("ada", 29), ...said("ben", 31) });
  const { dnsIdentitiesPreloaded, dnsIdentityLoader } = await import("./nip05-loader");
  await dnsIdentitiesPreloaded;
  expect(dnsIdentityLoader.getIdentity("ada", "people.example")).toMatchObject({ pubkey: ada });
  expect(dnsIdentityLoader.getIdentity("ben", "people.example")).toBeUndefined();
});

it("reads only so much of what a domain sends, and keeps only the name that was asked for", async () => {
  const { dnsIdentityLoader } = await import("./nip05-loader");
  let pieces = 0;
  const endless = new ReadableStream({
    pull(controller) {
      pieces++;
      // Each pull yields 1 MiB and the loader accepts 4 MiB, so reading has to stop after a few
      // pieces. The bound of 10 leaves room for what the stream reads ahead.
      controller.enqueue(new Uint8Array(1024 ** 2));
    },
  });
  const fetching = vi.spyOn(globalThis, "fetch");
  fetching.mockResolvedValueOnce(new Response(endless));
  const answer = await dnsIdentityLoader.fetchIdentity("eve", "endless.example");
  expect(answer).toMatchObject({ status: IdentityStatus.Error });
  expect(pieces).toBeLessThan(10);

  fetching.mockResolvedValueOnce(Response.json({ names: { Cleo: ada, dora: ada } }));
  const found = await dnsIdentityLoader.fetchIdentity("cleo", "people.example");
  expect(found).toMatchObject({ status: IdentityStatus.Found, pubkey: ada });
  // The loader doesn't wait for its save, hence the polling. Once Cleo has arrived, Dora's absence
  // shows that she was left out and not merely late.
  await expect.poll(() => nip05IdentityCache.load("cleo@people.example")).toMatchObject({ pubkey: ada });
  expect(await nip05IdentityCache.load("dora@people.example")).toBeUndefined();
});
