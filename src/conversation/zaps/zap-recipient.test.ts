import { expect, it } from "vitest";
import { zapRefusal } from "./zap-recipient";

const payable = { lud16: "hiro@pay.example" };

it.each([
  ["private", "visitor", payable, true], // whoever is paid would publish what for
  ["private", undefined, undefined, true],
  ["signed-out", undefined, payable, false],
  ["own", "hiro", payable, false],
  ["no-address", "visitor", { lud16: " " }, false],
  [undefined, "visitor", payable, false],
])("refuses a payment as %s", (expected, visitor, profile, isPrivate) => {
  expect(zapRefusal(visitor, "hiro", profile, isPrivate)).toBe(expected);
});
