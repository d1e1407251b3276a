/*
 * Pins the order of the checks: "private" comes before "signed-out", and a signed-in visitor may
 * pay anybody but themselves.
 */
import { expect, it } from "vitest";
import { zapRefusal } from "./zap-recipient";

it.each([
  ["private", "visitor", true], // whoever is paid would publish what for
  ["private", undefined, true],
  ["signed-out", undefined, false],
  ["own", "hiro", false],
  [undefined, "visitor", false],
])("refuses a payment as %s", (expected, visitor, isPrivate) => {
  expect(zapRefusal(visitor, "hiro", isPrivate)).toBe(expected);
});
