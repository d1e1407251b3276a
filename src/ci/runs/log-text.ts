import { beginningOf } from "@/lib/excerpt";

// Programs write for terminals, which draw colours and overwrite a progress bar in place.

/** What moves or clears on a terminal, all else that it obeys without a trace, and text. */
const TERMINAL_TOKENS =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: terminals are told by them what to do
  /([\r\b])|\x1b\[([0-?]*)[ -/]*([@-~])|\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)?|\x1b[ -/]*[0-~]?|[\0-\x08\n-\x1f\x7f-\x9f]|([^\0-\x08\n-\x1f\x7f-\x9f]+)/g;
// biome-ignore lint/suspicious/noControlCharactersInRegex: the same
const CONTROL_CHARACTER = /[\0-\x08\n-\x1f\x7f-\x9f]/;
// biome-ignore lint/suspicious/noControlCharactersInRegex: the same
const COLOURS = /\x1b\[[\d;]*m/g;

/** Nobody reads further, and a browser is busy for long with a line of megabytes. */
const LONGEST_LINE = 10_000;

/** What is left of a line on a terminal in the end. */
export function lineOnTerminal(line: string): string {
  return cutLine(CONTROL_CHARACTER.test(line) ? printLine(line) : line);
}

function cutLine(line: string): string {
  return line.length > LONGEST_LINE ? `${beginningOf(line, LONGEST_LINE)}… (line cut here)` : line;
}

function printLine(line: string): string {
  const shown: string[] = [];
  let column = 0;
  for (const [, move, numbers, code, text = ""] of line.matchAll(TERMINAL_TOKENS)) {
    if (move === "\r") column = 0;
    else if (move === "\b") column = Math.max(0, column - 1);
    else if (code === "G") column = Math.min(Math.max(1, Number(numbers) || 1) - 1, shown.length);
    else if (code === "K") {
      if (numbers !== "1") shown.length = column;
      if (numbers === "1" || numbers === "2") {
        shown.splice(0, column); // no blanks in its place: a log may erase a long line a million times
        column = 0;
      }
    }
    for (const letter of text) {
      if (column > LONGEST_LINE) break;
      shown[column++] = letter;
    }
  }
  return shown.join("").trimEnd();
}

interface LogPart {
  readonly text: string;
  readonly lineCount: number;
}

const MOST_LINES = 1_000;
const MOST_LETTERS = 100_000;
/** A program that runs away writes millions, with which a browser is busy for half a minute. */
const MOST_LINES_OF_LOG = 300_000;

/** The end of the log, with word of it where something came before. */
function lastLines(log: string): string {
  let start = log.endsWith("\n") ? log.length - 1 : log.length;
  for (let count = 0; count < MOST_LINES_OF_LOG; count++) {
    start = log.lastIndexOf("\n", start - 1);
    if (start <= 0) return log;
  }
  return `… (earlier lines left out)${log.slice(start)}`;
}

/**
 * The log as a terminal would show it, in parts that a browser can leave undrawn. The last part comes first: parts stay the
 * same when earlier lines join.
 */
export function logPartsFromEnd(log: string): LogPart[] {
  // Most lines have nothing else, and are done with that.
  const lines = lastLines(log).replace(COLOURS, "").replace(/\n$/, "").split("\n");
  const parts: LogPart[] = [];
  let part: string[] = [];
  let letters = 0;
  const finishPart = () => {
    parts.push({ text: `${part.reverse().join("\n")}\n`, lineCount: part.length });
    part = [];
    letters = 0;
  };
  for (let position = lines.length - 1; position >= 0; position--) {
    const line = lineOnTerminal(lines[position] ?? "");
    part.push(line);
    letters += line.length;
    if (part.length === MOST_LINES || letters > MOST_LETTERS) finishPart();
  }
  if (part.length > 0) finishPart();
  return parts;
}
