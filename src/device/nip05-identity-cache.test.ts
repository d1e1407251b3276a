import "fake-indexeddb/auto";
import { type Identity, IdentityStatus } from "applesauce-loaders/helpers/dns-identity";
import { expect, test, vi } from "vitest";

test("names that were looked up are there at the next start", async () => {
  const ada: Identity = {
    name: "ada",
    domain: "people.example",
    checked: 1,
    status: IdentityStatus.Found,
    pubkey: "a".repeat(64),
  };
  const nobody: Identity = {
    name: "x",
    domain: "people.example",
    checked: 1,
    status: IdentityStatus.Missing,
  };
  const first = await import("./nip05-identity-cache");
  await first.nip05IdentityCache.save({ "ada@people.example": ada, "x@people.example": nobody });
  // The module's shared connection goes with it, so the second import has to read both names back
  // from the database.
  vi.resetModules();
  const next = await import("./nip05-identity-cache");
  expect(await next.loadNip05IdentityCache()).toEqual(
    new Map<string, Identity>([
      ["ada@people.example", ada],
      ["x@people.example", nobody],
    ]),
  );
  expect(await next.nip05IdentityCache.load("ada@people.example")).toEqual(ada);
  expect(await next.nip05IdentityCache.load("new@people.example")).toBeUndefined();
});

test("without a database there are no names, and no failure", async () => {
  vi.resetModules();
  // The database is opened at first use, so removing it here makes that opening fail inside the
  // load.
  vi.stubGlobal("indexedDB", undefined);
  const { loadNip05IdentityCache } = await import("./nip05-identity-cache");
  expect(await loadNip05IdentityCache()).toEqual(new Map());
});
