/*
 * Checks what is left of one line after its control characters, then how a whole log falls into
 * parts: their size, their order from the end, and what is dropped from a log that is too long.
 */
import { expect, it } from "vitest";
import { lineOnTerminal, logPartsFromEnd } from "./log-text";

it.each([
  ["\x1b[32m✓\x1b[39m keeps \x1b[1;38;5;208mits\x1b[0m address", "✓ keeps its address"],
  ["Downloading 10%\rDownloading 55%\rDownloading 100%\r", "Downloading 100%"],
  ["Downloading 55%\r\x1b[KDone", "Done"],
  ["Downloading 55%\x1b[2K\x1b[1GDone", "Done"],
  ["Downloading  9%\b\b\b10%", "Downloading 10%"],
  ["100 files\r 99", " 99 files"],
  ["see \x1b]8;;https://a.example\x07the notes\x1b]8;;\x07\x07", "see the notes"],
  ["\tname\tsize", "\tname\tsize"],
  ["\x1b[999999999Gx\x1b[", "x"],
])("shows %j as a terminal would", (line, shown) => {
  expect(lineOnTerminal(line)).toBe(shown);
});

it("makes a log of any length into parts that a browser can draw one by one, and loses no line of it", () => {
  const log = `${"\n".repeat(1200)}${"😀".repeat(1e6)}\n${`${"x".repeat(9000)}\n`.repeat(50)}end\n`;
  const parts = logPartsFromEnd(log);
  // A part is closed once it passes 100,000 letters, so one cut line of about 10,000 and up to
  // 1,000 line breaks may come on top.
  for (const { text } of parts) expect(text.length).toBeLessThan(120_000);
  const lines = parts.reverse().flatMap(({ text }) => text.slice(0, -1).split("\n"));
  // 1,200 blank lines, one of emoji, 50 of x and the end; an emoji takes two units of length, so
  // 5,000 fill the 10,000 allowed.
  expect(lines).toHaveLength(1252);
  expect(lines[1200]).toBe(`${"😀".repeat(5000)}… (line cut here)`);
  const erased = lineOnTerminal(`${"x".repeat(9000)}${"\x1b[1K".repeat(4e6)}end`); // would take half a minute with blanks
  expect(erased).toBe("end");
  expect(logPartsFromEnd("a\n\n").map(({ text }) => text)).toEqual(["a\n\n"]);
});

it("shows the end of a log of millions of lines, and says so", () => {
  const parts = logPartsFromEnd(`${"y\n".repeat(2e6)}killed\n`);
  // 300,000 lines are kept, and the notice is one more.
  expect(parts.reduce((count, { lineCount }) => count + lineCount, 0)).toBeLessThan(500_000);
  expect(parts[0]?.text.endsWith("y\nkilled\n")).toBe(true);
  expect(parts.at(-1)?.text).toContain("earlier lines left out");
});
