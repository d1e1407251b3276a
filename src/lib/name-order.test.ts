import { expect, test } from "vitest";
import { compareNames } from "./name-order";

test("sorts plain names as the browser does", () => {
  const collator = new Intl.Collator("en");
  const characters = Array.from({ length: 95 }, (_, i) => String.fromCharCode(32 + i));
  const few = [..."aAbB-_./1 ", "é", "\u0301", "\u200b", "ß"];
  let seed = 7;
  const pick = (from: readonly string[]) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return from[seed % from.length] ?? "";
  };
  const name = (from: readonly string[]) =>
    Array.from({ length: Number(pick([..."012345"])) }, () => pick(from)).join("");
  for (let round = 0; round < 20_000; round++) {
    const from = round % 2 ? characters : few;
    const [a, b] = [name(from), name(from)];
    expect([a, b, Math.sign(compareNames(a, b))]).toEqual([a, b, Math.sign(collator.compare(a, b))]);
  }
});
