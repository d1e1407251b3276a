// @vitest-environment jsdom
import { act, renderHook } from "@testing-library/react";
import { type Identity, IdentityStatus } from "applesauce-loaders/helpers/dns-identity";
import { beforeEach, expect, test, vi } from "vitest";
import type { Profile } from "@/events/profile";
import { useNip05Identity } from "./use-nip05-identity";
import { useVerifiedNip05 } from "./use-verified-nip05";

const [ada, ben] = ["a".repeat(64), "b".repeat(64)] as const;
/**
 * Hoisted, because the mock factories below are moved above ordinary constants and would otherwise
 * reach for this too early.
 */
const profiles = vi.hoisted(() => new Map<string, Profile>());
/** What the web servers answer, once the test lets them. */
const server = vi.hoisted(() => ({
  answer: (_address: string, _identity: unknown) => {},
  asked: [] as string[],
}));

vi.mock("../people/use-profile", () => ({ useProfile: (pubkey: string) => profiles.get(pubkey) }));
// Each request stays pending until the test answers it by its full address. The request functions
// write nothing into `identities`, so whatever a test finds there was put in by the hooks
// themselves.
vi.mock("./nip05-loader", () => {
  const identities = new Map<string, Identity>();
  const waiting = new Map<string, (identity: Identity) => void>();
  server.answer = (address, identity) => waiting.get(address)?.(identity as Identity);
  const request = (name: string, domain: string) => {
    server.asked.push(`${name}@${domain}`);
    return new Promise<Identity>((resolve) => waiting.set(`${name}@${domain}`, resolve));
  };
  return {
    dnsIdentitiesPreloaded: Promise.resolve(),
    dnsIdentityLoader: {
      identities,
      getIdentity: (name: string, domain: string) => identities.get(`${name}@${domain}`),
      requestIdentity: request,
      loadIdentity: request,
      fetchIdentity: request,
    },
  };
});

const found = (pubkey: string) => ({
  name: "",
  domain: "",
  checked: 0,
  status: IdentityStatus.Found,
  pubkey,
});
/**
 * The async act lets the promise chain and the state updates behind it settle before the next
 * expectation reads the hook.
 */
const answer = (address: string, identity: object) => act(async () => server.answer(address, identity));

beforeEach(async () => {
  const { dnsIdentityLoader } = await import("./nip05-loader");
  dnsIdentityLoader.identities.clear();
  profiles.clear();
  server.asked.length = 0;
});

test("a person carries the name of their profile only once its domain confirms it", async () => {
  profiles.set(ada, { nip05: "example.org" });
  profiles.set(ben, { nip05: "ben@example.org" });
  const shown = renderHook((pubkey: string) => useVerifiedNip05(pubkey), { initialProps: ada });
  expect(shown.result.current).toBeUndefined();
  await answer("_@example.org", found(ada));
  expect(shown.result.current).toBe("_@example.org");

  shown.rerender(ben);
  expect(shown.result.current).toBeUndefined();
  // The domain knows the name but gives Ada's key for it, so Ben's claim stays unconfirmed
  // although an answer came.
  await answer("ben@example.org", found(ada));
  expect(shown.result.current).toBeUndefined();
});

test("what a profile claims is asked for only when it is written like an address", () => {
  // The slash and the question mark would end up in the address that is fetched, so this claim
  // must not cause any request.
  profiles.set(ada, { nip05: "ada@evil.example/path?x" });
  renderHook(() => useVerifiedNip05(ada));
  expect(server.asked).toEqual([]);
});

test("an address is looked up, and a later one never shows the answer of an earlier one", async () => {
  const shown = renderHook((address: string) => useNip05Identity(address), {
    initialProps: "ada@example.org",
  });
  expect(shown.result.current.status).toBe("loading");
  // The look-up awaits the preloaded identities before it asks. Without this pause no resolver
  // would be waiting for the address, and the answer given later would be dropped.
  await act(async () => {});
  shown.rerender("ben@example.org");
  await act(async () => {});
  // Ada's answer arrives after the hook has moved on to Ben. The cleanup of her effect has marked
  // it unwanted, so the status must stay "loading".
  await answer("ada@example.org", found(ada));
  expect(shown.result.current.status).toBe("loading");
  await answer("ben@example.org", found(ben));
  expect(shown.result.current).toMatchObject({ status: "found", pubkey: ben, relays: [] });

  // The first look-up left Ben's identity in the loader's map, so a newly mounted hook has it in
  // its first render, with no request answered in between.
  const again = renderHook(() => useNip05Identity("ben@example.org"));
  expect(again.result.current.status).toBe("found");
});

test("someone who was not found can be asked for again", async () => {
  const shown = renderHook(() => useNip05Identity("ada@example.org"));
  await act(async () => {});
  await answer("ada@example.org", { status: IdentityStatus.Missing });
  // Only errors are retried automatically. A name that the server doesn't have waits for the
  // person to ask again.
  expect(shown.result.current).toMatchObject({ status: "not-found", recovery: { automatic: false } });
  act(() => shown.result.current.recovery.retry());
  await act(() => new Promise((resolve) => setTimeout(resolve, 5)));
  // The missing identity is still in the map, but a forced request doesn't read the map, so the
  // old "not-found" gives way to "loading".
  expect(shown.result.current.status).toBe("loading");
  await answer("ada@example.org", found(ada));
  expect(shown.result.current.status).toBe("found");
});
