/*
 * Checks how a signer's address is confirmed by its domain, and which addresses are worth asking
 * about at all. The first test replaces the network with a table of hosts; the second needs none,
 * as it just builds the list.
 */
import "fake-indexeddb/auto";
import { expect, it, vi } from "vitest";
import { addressesToVerify, verifyNip05Identity } from "./identity-verification";

const loom = "c".repeat(64);

/** Web servers as a page sees them: what may not be read fails, unless the page doesn't want to read it. */
const fetchFrom = (servers: Record<string, object | "unreadable">) =>
  vi.fn(async (address: string, { mode }: RequestInit = {}) => {
    const server = servers[new URL(address).hostname];
    // A host missing from the table fails in both modes, an unreadable one just when the answer is
    // to be read. That difference separates "names nobody" from "can't be reached".
    if (!server || (server === "unreadable" && mode !== "no-cors")) throw new TypeError("Failed to fetch");
    return new Response(JSON.stringify(server));
  });

it.each([
  ["ci@names.example", { verified: true, failed: false }],
  ["_@names.example", { verified: false, failed: false }],
  ["_@git.example", { verified: false, failed: false }],
  ["_@down.example", { verified: false, failed: true }],
])("asks the domain of %s", async (address, expected) => {
  const { dnsIdentityLoader } = await import("@/identity/names/nip05-loader");
  const fetch = fetchFrom({ "names.example": { names: { ci: loom } }, "git.example": "unreadable" });
  vi.stubGlobal("fetch", fetch);
  // The loader has a fetch of its own, while the reachability check uses the global one: both need
  // replacing.
  dnsIdentityLoader.fetch = fetch as typeof globalThis.fetch;
  expect(await verifyNip05Identity(address, loom)).toMatchObject(expected);
});

it("lets no file on a git service speak for the service, and asks no domain that doesn't matter", () => {
  const domains = ["git.example.com"];
  const ask = (claimed: string) => addressesToVerify(claimed, domains);
  for (const claimed of ["_@example.com/mallory/names.json?", "_@elsewhere.example", "ci@git.example.com"])
    expect(ask(claimed)).toEqual(["_@git.example.com"]);
  expect(ask("Example.com:81")).toEqual(["_@example.com", "_@git.example.com"]);
});
