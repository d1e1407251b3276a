import { createHighlighterCore, type HighlighterCore, type LanguageRegistration } from "shiki/core";
import { createJavaScriptRegexEngine, defaultJavaScriptRegexConstructor } from "shiki/engine/javascript";
import { EncodedTokenMetadata, type IGrammar, INITIAL } from "shiki/textmate";
import { handBackThread } from "@/lib/hand-back-thread";
import { CODE_HIGHLIGHT_LANGUAGES, loadGrammar } from "./grammars";

/** A piece of a line in one colour; without one it has the colour of the text around it. */
export type SourceToken = { content: string; color?: string };

/** How long colouring may hold the thread at a time. */
const SLICE_MS = 10;
/** Longer lines are left plain: minified code is not read, and one line can't be coloured in slices. */
const MAX_LINE_LENGTH = 5_000;
/** A line cut short spoils the colours of all that follow: only what would take for ever is. */
const LINE_TIME_LIMIT_MS = 500;

/** The themes' own text colours, and darker or lighter ones for what would be hard to read on our backgrounds. */
const COLORS: Record<string, Record<string, string | undefined>> = {
  "github-light": {
    "#24292e": undefined,
    "#6a737d": "#5a626b",
    "#22863a": "#1b6f2f",
    "#d73a49": "#bb2435",
    "#e36209": "#a34200",
  },
  "github-dark": { "#e1e4e8": undefined, "#6a737d": "#98a1ad" },
};

/**
 * Grammars hold hundreds of expressions, and the first line of a file needs most of them at once. They are made
 * ahead, in slices, and found here by the highlighter.
 */
const expressions = new Map<string, RegExp | Error>();
const makeExpression = (pattern: string) => defaultJavaScriptRegexConstructor(pattern, { target: "auto" });

let shared: Promise<HighlighterCore> | undefined;

/** The one highlighter of the page, made on first use. */
export function getHighlighter(): Promise<HighlighterCore> {
  shared ??= createHighlighterCore({
    themes: [import("shiki/themes/github-light.mjs"), import("shiki/themes/github-dark.mjs")],
    langs: [],
    engine: createJavaScriptRegexEngine({
      forgiving: true,
      cache: expressions,
      regexConstructor: makeExpression,
    }),
  });
  return shared;
}

/** Gives the thread back whenever a slice is used up; true when it did. */
function sliceKeeper(): () => Promise<boolean> | false {
  let end = performance.now() + SLICE_MS;
  return () => {
    if (performance.now() < end) return false;
    return handBackThread().then(() => {
      end = performance.now() + SLICE_MS;
      return true;
    });
  };
}

function* patternsOf(rule: unknown): Generator<string> {
  if (typeof rule !== "object" || rule === null) return;
  for (const [key, value] of Object.entries(rule)) {
    if (typeof value !== "string") yield* patternsOf(value);
    else if (key === "match" || key === "begin" || key === "end" || key === "while") yield value;
  }
}

async function makeExpressions(grammars: LanguageRegistration[]): Promise<void> {
  const pause = sliceKeeper();
  for (const pattern of patternsOf(grammars)) {
    if (expressions.has(pattern)) continue;
    try {
      expressions.set(pattern, makeExpression(pattern));
    } catch (error) {
      expressions.set(pattern, error instanceof Error ? error : new Error(String(error)));
    }
    await pause();
  }
}

const languages = new Map<string, Promise<void>>();

function loadLanguage(highlighter: HighlighterCore, language: string): Promise<void> {
  const known = languages.get(language);
  if (known) return known;
  const loading = loadGrammar(language).then(async (grammars) => {
    await makeExpressions(grammars);
    await highlighter.loadLanguage(grammars);
  });
  languages.set(language, loading);
  loading.catch(() => languages.delete(language));
  return loading;
}

function tokensOfLine(
  line: string,
  encoded: Uint32Array,
  colorMap: string[],
  replaced: Record<string, string | undefined>,
): SourceToken[] {
  const tokens: SourceToken[] = [];
  for (let at = 0; at < encoded.length; at += 2) {
    const content = line.slice(encoded[at], encoded[at + 2]);
    if (content === "") continue;
    const themed = colorMap[EncodedTokenMetadata.getForeground(encoded[at + 1] ?? 0)]?.toLowerCase() ?? "";
    const color = themed in replaced ? replaced[themed] : themed;
    const last = tokens.at(-1);
    // Fewer pieces are quicker to draw: blanks have no colour of their own.
    if (last && (last.color === color || content.trim() === "")) last.content += content;
    else tokens.push({ content, color });
  }
  return tokens;
}

/**
 * Colours the lines from first to last without ever holding the page up, and hands over what is done after each
 * slice. Lines of an unknown language are never handed over: they stay plain.
 */
export async function tokenizeInSlices(
  lines: readonly string[],
  {
    language,
    dark,
    signal,
    newStarts,
    onLines,
  }: {
    language: string;
    dark: boolean;
    signal: AbortSignal;
    /** Where another piece of text begins, which doesn't go on in what stands before it. */
    newStarts?: ReadonlySet<number>;
    onLines: (firstIndex: number, tokens: SourceToken[][]) => void;
  },
): Promise<void> {
  const highlighter = await getHighlighter();
  await loadLanguage(highlighter, language);
  if (signal.aborted || !highlighter.getLoadedLanguages().includes(language)) return;

  // Held for the whole text: when another language arrives meanwhile, the highlighter makes some grammars anew.
  const grammar: IGrammar = highlighter.getLanguage(language);
  const theme = dark ? "github-dark" : "github-light";
  const replaced = COLORS[theme] ?? {};
  let { colorMap } = highlighter.setTheme(theme);
  let state = INITIAL;
  let firstIndex = 0;
  let done: SourceToken[][] = [];
  const pause = sliceKeeper();
  for (const [index, line] of lines.entries()) {
    if (newStarts?.has(index)) state = INITIAL;
    if (line.length > MAX_LINE_LENGTH) {
      done.push([{ content: line }]);
    } else {
      const { tokens, ruleStack } = grammar.tokenizeLine2(line, state, LINE_TIME_LIMIT_MS);
      state = ruleStack;
      done.push(tokensOfLine(line, tokens, colorMap, replaced));
    }
    const pausing = pause();
    if (!pausing) continue;
    onLines(firstIndex, done);
    firstIndex += done.length;
    done = [];
    await pausing;
    if (signal.aborted) return;
    ({ colorMap } = highlighter.setTheme(theme));
  }
  if (done.length > 0) onLines(firstIndex, done);
  fetchCommonGrammars();
}

let fetching = false;

/** After the first text the other common grammars are fetched in idle moments, so that the next one need not wait. */
async function fetchCommonGrammars(): Promise<void> {
  if (fetching || typeof requestIdleCallback === "undefined") return;
  fetching = true;
  for (const language of CODE_HIGHLIGHT_LANGUAGES) {
    await new Promise((resolve) => requestIdleCallback(resolve));
    await loadGrammar(language).catch(() => {});
  }
}
