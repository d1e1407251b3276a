/*
 * Checks how a name's value is turned into a Nostr key with relays, and how imports are merged
 * into it. The first table goes through `parseIdentifier` and `extractNostrFromValue` without any
 * imports; the rest feed `resolveValueWithImports` from memory in place of a chain.
 */
import { expect, test } from "vitest";
import { extractNostrFromValue, resolveValueWithImports } from "./name-value";
import { parseIdentifier } from "./namecoin-identifier";

/**
 * One key is in lower case and one in upper case, so that the rows also show that keys are
 * accepted in either and returned in lower case.
 */
const [ada, ben] = ["a".repeat(64), "B".repeat(64)];
const relays = ["wss://relay.example"];

// An unknown local part falls back to "_", but a plain string key counts for the bare domain only.
// "constructor" finds nothing because inherited properties aren't looked at.
test.each([
  ["shop.bit", { nostr: ben }, { pubkey: ben.toLowerCase() }],
  ["ada@shop.bit", { nostr: ben }, undefined],
  ["ada@shop.bit", { nostr: { names: { ada, _: ben } } }, { pubkey: ada }],
  ["cleo@shop.bit", { nostr: { names: { ada, _: ben } } }, { pubkey: ben.toLowerCase() }],
  ["cleo@shop.bit", { nostr: { names: { ada } } }, undefined],
  ["constructor@shop.bit", { nostr: { names: { ada } } }, undefined],
  ["shop.bit", { nostr: { names: { broken: "key", ada } } }, { pubkey: ada }],
  [
    "shop.bit",
    { nostr: { names: { _: ben }, relays: { [ben]: relays } } },
    { pubkey: ben.toLowerCase(), relays },
  ],
  ["shop.bit", { nostr: { pubkey: ada, relays: [...relays, 7] } }, { pubkey: ada, relays }],
  ["id/ada", { nostr: { pubkey: ada, relays: { [ada]: relays } } }, { pubkey: ada }],
  ["id/ada", { nostr: { names: { _: ada, ada: ben } } }, { pubkey: ada }],
  ["shop.bit", { email: "ada@shop.example" }, undefined],
])("%s in %j", (text, value, record) => {
  const identifier = parseIdentifier(text);
  if (!identifier) throw new Error(`${text} is no name`);
  expect(extractNostrFromValue(value, identifier)).toEqual(record);
});

/**
 * From { import: "d/1" } the depth of 4 is used up by d/1, d/2, d/3 and d/4, so d/4 gives its own
 * field but its import of d/second isn't followed.
 */
const others: Record<string, unknown> = {
  "d/base": { ip: "base", nostr: "base", map: { eu: { map: { "*": { ip: "any in eu" } } } } },
  "d/second": { nostr: "second" },
  "d/loop": { import: "d/loop", ip: "loop" },
  "d/1": { import: "d/2", depth: 1 },
  "d/2": { import: "d/3", two: 2 },
  "d/3": { import: "d/4", three: 3 },
  "d/4": { import: "d/second", four: 4 },
};

test.each([
  ["own fields win over imported ones", { import: "d/base", ip: "own" }, { ip: "own", nostr: "base" }],
  [
    "later imports win over earlier ones",
    { import: [["d/base"], ["d/second"]] },
    { ip: "base", nostr: "second" },
  ],
  ["a selector steps into subdomains", { import: ["d/base", "shop.eu"] }, { ip: "any in eu" }],
  [
    "what can't be followed is left out",
    { import: [["d/none"], ["d/base", "us"], 7], ip: "own" },
    { ip: "own" },
  ],
  ["circles are cut", { import: "d/loop" }, { ip: "loop" }],
  ["the fifth level isn't followed", { import: "d/1" }, { depth: 1, two: 2, three: 3, four: 4 }],
])("imports: %s", async (_, value, result) => {
  const readName = async (name: string) => {
    // A reader that rejects counts as a name without a value, so the other fields survive.
    if (!(name in others)) throw new Error("unknown");
    return JSON.stringify(others[name]);
  };
  // `map` is merged like other fields; it is set aside to keep the expected results short.
  const { map, ...fields } = (await resolveValueWithImports(JSON.stringify(value), readName)) ?? {};
  expect(fields).toEqual(result);
});

test("a name that refers to itself in a thousand ways is read once, and soon done with", async () => {
  const parts = Array.from({ length: 1000 }, (_, i) => `part${i}`);
  const references = parts.map((part) => ["d/fan", part]);
  // Each part is found under "*" and refers to all the others again. With 50 references tried per
  // level and those under way skipped, four levels would make 50 × 49 × 48 × 47 steps, over five
  // million; the limit of 50 shared by the whole value stops that.
  const fan = JSON.stringify({ import: references, map: { "*": { import: references, ip: "part" } } });
  const read: string[] = [];
  const value = await resolveValueWithImports(fan, async (name) => {
    read.push(name);
    return fan;
  });
  expect(value).toMatchObject({ ip: "part" });
  expect(read).toEqual(["d/fan"]);
});
