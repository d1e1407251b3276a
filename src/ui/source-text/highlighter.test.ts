/*
 * Tests the highlighter with real grammars but a clock under the tests' control. By default the
 * clock stands still, so a text comes back in one slice; once it leaps ahead at each look, every
 * line becomes a slice of its own. Comparing the two shows that slicing changes no colours.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { getHighlighter, type SourceToken, tokenizeInSlices } from "./highlighter";

/**
 * Gathers the slices in the order in which they are reported, each with the index of its first
 * line.
 */
async function tokenize(lines: string[], language: string, dark = false) {
  const slices: { firstIndex: number; tokens: SourceToken[][] }[] = [];
  await tokenizeInSlices(lines, {
    language,
    dark,
    signal: new AbortController().signal,
    onLines: (firstIndex, tokens) => slices.push({ firstIndex, tokens }),
  });
  return slices;
}

let stepMs = 0;
/**
 * Not reset between tests, so the clock never runs backwards.
 */
let now = 0;
beforeEach(() => {
  stepMs = 0;
  vi.spyOn(performance, "now").mockImplementation(() => {
    now += stepMs;
    return now;
  });
});

/** Every look at the clock finds the slice used up; otherwise the clock stands still. */
function everyLineUsesItsSlice() {
  stepMs = 1000;
}

/**
 * The comment and the template string each run over a line end, so a slice is coloured rightly
 * only if it takes up the state in which the one before it ended.
 */
const SOURCE = ["/* opens here", "const not = code;", "*/ const a = `x", "y` + b;", "", "done();"];

it("gives every slice the colours that the whole text would have", async () => {
  const whole = await tokenize(SOURCE, "typescript");
  expect(whole).toHaveLength(1);
  everyLineUsesItsSlice();
  const sliced = await tokenize(SOURCE, "typescript");
  expect(sliced.map((slice) => slice.firstIndex)).toEqual([0, 1, 2, 3, 4, 5]);
  expect(sliced.flatMap((slice) => slice.tokens)).toEqual(whole[0]?.tokens);

  const [comment, insideComment] = whole[0]?.tokens ?? [];
  // Within the comment the second line is one token in the comment's colour; with its state lost
  // it would be split up as code.
  expect(insideComment).toHaveLength(1);
  expect(insideComment?.[0]?.color).toBe(comment?.[0]?.color);
});

it("loses no character of any line", async () => {
  // Covers a tab, spaces at both ends, a character of two UTF-16 units and a line of 6000
  // characters.
  const lines = ["\tif (a  <  b) {  ", "  'ü🙂'", "x".repeat(6000), "}"];
  const [slice] = await tokenize(lines, "javascript", true);
  expect(slice?.tokens.map((tokens) => tokens.map((token) => token.content).join(""))).toEqual(lines);
});

it("goes on rightly when another language makes grammars anew meanwhile", async () => {
  const markdown = ["# Title", "```ts", "const a = 1;", "```", "**bold** `code`"];
  const whole = await tokenize(markdown, "markdown");
  everyLineUsesItsSlice();
  // Markdown pauses after each line, which gives the other two runs room to load their grammars in
  // between.
  const [sliced] = await Promise.all([
    tokenize(markdown, "markdown"),
    tokenize(["a: 1", "b: 2"], "yaml"),
    tokenize(["fn main() {}"], "rust", true),
  ]);
  expect(sliced.flatMap((slice) => slice.tokens)).toEqual(whole.flatMap((slice) => slice.tokens));
});

it("leaves a text of an unknown language plain, and stops when nobody waits any more", async () => {
  // No slice is reported at all, not even one without colours.
  expect(await tokenize(["plain"], "text")).toEqual([]);
  expect(await tokenize(["plain"], "constructor")).toEqual([]);
  everyLineUsesItsSlice();
  const leaving = new AbortController();
  // Aborts from within the first report; without that, the six lines would bring six calls.
  const onLines = vi.fn(() => leaving.abort());
  await tokenizeInSlices(SOURCE, { language: "typescript", dark: false, signal: leaving.signal, onLines });
  expect(onLines).toHaveBeenCalledOnce();
});

it("makes one highlighter for all who ask at the same time", () => {
  expect(getHighlighter()).toBe(getHighlighter());
});
