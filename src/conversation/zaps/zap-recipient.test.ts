import { expect, it } from "vitest";
import { zapRefusal } from "./zap-recipient";

it.each([
  ["private", "visitor", true, true], // whoever is paid would publish what for
  ["private", undefined, false, true],
  ["signed-out", undefined, true, false],
  ["own", "hiro", true, false],
  ["no-address", "visitor", false, false],
  [undefined, "visitor", true, false],
])("refuses a payment as %s", (expected, visitor, mayHaveAddress, isPrivate) => {
  expect(zapRefusal(visitor, "hiro", mayHaveAddress, isPrivate)).toBe(expected);
});
