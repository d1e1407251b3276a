/*
 * Pins down which texts count as Namecoin names and how they are split, with case, outer spaces
 * and a "nostr:" prefix ignored.
 */
import { expect, test } from "vitest";
import { isNamecoinIdentifier, parseIdentifier } from "./namecoin-identifier";

test.each([
  [" Shop.BIT ", "d/shop", "_", true],
  ["Nostr:Ada@shop.bit", "d/shop", "ada", true],
  ["@shop.bit", "d/shop", "_", true],
  ["a.b.bit", "d/a.b", "_", true],
  ["D/shop", "d/shop", "_", true],
  ["id/ada", "id/ada", "_", false],
])("%s names %s", (text, namecoinName, localPart, isDomain) => {
  expect(isNamecoinIdentifier(text)).toBe(true);
  expect(parseIdentifier(text)).toEqual({ namecoinName, localPart, isDomain });
});

test.each(["", "d/", "id/", ".bit", "ada@shop.example", "f".repeat(64), undefined])(
  "%s is no such name",
  (text) => {
    expect(isNamecoinIdentifier(text)).toBe(false);
    expect(parseIdentifier(text)).toBeUndefined();
  },
);

// The looser pattern needs just one character before ".bit", and "ada@" provides it; the parser
// cuts after the "@" and is left with an empty label.
test("a name without a label is recognised while it is typed, but cannot be looked up", () => {
  expect(isNamecoinIdentifier("ada@.bit")).toBe(true);
  expect(parseIdentifier("ada@.bit")).toBeUndefined();
});
