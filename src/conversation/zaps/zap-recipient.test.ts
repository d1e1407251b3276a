import { expect, it } from "vitest";
import { zapRefusal } from "./zap-recipient";

it.each([
  ["private", "visitor", undefined, true], // whoever is paid would publish what for
  ["private", undefined, "no-address", true],
  ["signed-out", undefined, undefined, false],
  ["own", "hiro", "unread-profile", false],
  ["no-address", "visitor", "no-address", false],
  [undefined, "visitor", undefined, false],
] as const)("refuses a payment as %s", (expected, visitor, missing, isPrivate) => {
  expect(zapRefusal(visitor, "hiro", missing, isPrivate)).toBe(expected);
});
