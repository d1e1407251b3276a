/*
 * Pins the hues of three labels: "help" hashes to 3198785, remainder 1 by 8, hence rose.
 */
import { expect, it } from "vitest";
import { labelColorClass } from "./label-badge";

it.each([
  ["help", "text-rose"],
  ["question", "text-amber"],
  ["feature", "text-cyan"],
])("gives the label %s its lasting colour", (label, colour) => {
  expect(labelColorClass(label)).toContain(colour);
});
