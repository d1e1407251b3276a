/*
 * Tests mergeClassNames in two ways: with a few fixed examples, and against tailwind-merge as the
 * reference for the utilities found in the sources. The second test collects quoted words from the
 * .tsx files, then compares both mergers pair by pair.
 */
import { readdirSync, readFileSync } from "node:fs";
import { extendTailwindMerge } from "tailwind-merge";
import { expect, it } from "vitest";
import { mergeClassNames } from "./class-names";

it("lets the later of two conflicting utilities win, and keeps size and colour of text apart", () => {
  expect(mergeClassNames("p-2 text-sm", false, ["text-muted"], { "p-4": true })).toBe(
    "text-sm text-muted p-4",
  );
  expect(mergeClassNames("text-base text-accent", "text-on-accent")).toBe("text-base text-on-accent");
  expect(mergeClassNames("shadow-float", "shadow-xs")).toBe("shadow-xs");
  expect(mergeClassNames("touch-target", "touch-none")).toBe("touch-target touch-none");
});

it("knows which of the utilities in use conflict", () => {
  const mergeAny = extendTailwindMerge({
    extend: { theme: { shadow: ["float"], animate: ["appear", "fade-in", "slide-in", "slide-out"] } },
  });
  const inUse = new Set<string>();
  for (const file of readdirSync("src", { recursive: true, encoding: "utf8" })) {
    if (!file.endsWith(".tsx")) continue;
    for (const [, text = ""] of readFileSync(`src/${file}`, "utf8").matchAll(/"([^"\n]+)"/g))
      for (const name of text.split(" ")) {
        // Strips variants up to the last colon outside brackets: "max-md:hover:bg-raised" becomes
        // "bg-raised", while "bg-[color:red]" stays whole.
        const utility = name.replace(/^.*:(?![^[(]*[\])])/, "");
        // The reference folds a doubled utility into one but keeps unknown words twice, so
        // ordinary text drops out here.
        if (mergeAny(`${utility} ${utility}`) === utility) inUse.add(utility);
      }
  }
  const missed = new Set<string>();
  const compare = (a: string, b: string) => {
    const expected = mergeAny(`${a} ${b}`);
    if (mergeClassNames(a, b) !== expected) missed.add(`${a} ${b} -> ${expected}`);
    return expected;
  };
  // Comparing all with all takes too long: one stands for all that set the same thing.
  const different: string[] = [];
  for (const name of inUse) {
    // Alike means that each overrides the other. "p-4" replaces an earlier "px-2" but not the
    // reverse, so both are kept. filter goes through all representatives even after a match, so no
    // comparison with them is skipped.
    const alike = different.filter(
      (other) => compare(other, name) === name && compare(name, other) === other,
    );
    if (alike.length === 0) different.push(name);
  }
  // Without this a scan that found nothing would pass, having compared nothing.
  expect(inUse.size).toBeGreaterThan(500);
  expect([...missed]).toEqual([]);
});
