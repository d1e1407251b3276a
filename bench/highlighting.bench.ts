/*
 * Compares how long colouring a long text in slices blocks the thread with how long colouring it
 * in one go takes. The first figure is the longest gap between two turns of the event loop, the
 * second plain elapsed time.
 */
import { readFileSync } from "node:fs";
import { getHighlighter, tokenizeInSlices } from "../src/ui/source-text/highlighter";
import type { Figure } from "./figure";

const source = readFileSync(new URL("../src/ui/source-text/highlighter.ts", import.meta.url), "utf8");
/**
 * The source is repeated 200 times and then cut, so it takes a source of at least 100 lines to
 * reach 20,000.
 */
const lines = Array.from({ length: 200 }, () => source.split("\n"))
  .flat()
  .slice(0, 20_000);

/** The longest time for which nothing else could run meanwhile. */
async function longestHold(work: () => Promise<void>): Promise<number> {
  let longest = 0;
  let last = performance.now();
  let working = true;
  // Each look queues the next one, so a gap between two looks is time in which other work kept the
  // event loop busy. Gaps of 4, 30 and 7 ms give 30.
  const look = () => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
    if (working) setImmediate(look);
  };
  setImmediate(look);
  await work();
  working = false;
  return longest;
}

export async function measure(): Promise<Figure[]> {
  const signal = new AbortController().signal;
  const colour = () =>
    tokenizeInSlices(lines, { language: "typescript", dark: true, signal, onLines: () => {} });
  const hold = await longestHold(colour);

  // Fetched before the clock starts, so that the time at once covers joining and colouring the
  // lines, not getting the highlighter ready.
  const highlighter = await getHighlighter();
  const start = performance.now();
  highlighter.codeToTokensBase(lines.join("\n"), { lang: "typescript", theme: "github-dark" });
  const atOnce = performance.now() - start;
  return [
    {
      name: "longest time that colouring 20,000 lines holds the page up",
      ms: hold,
      peer: { name: "colouring them at once", ms: atOnce },
      atMost: 0.2,
    },
  ];
}
