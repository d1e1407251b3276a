import "remark-parse"; // tells unified of its extensions
import type { Construct, State, TokenizeContext } from "micromark-util-types";
import type { Processor } from "unified";

// Some texts are written to keep their readers' browsers busy for minutes: the parser takes the square of the time for
// twice as many of certain lines and signs. What no text for people has so many of stays plain.

/** Long texts are read part by part, from heading to heading. A part this long is data: reading it takes a minute. */
const MOST_CHARACTERS = 1_000_000;
/** Quotes and lists within one another. */
const DEEPEST_NESTING = 30;
/** Lists that begin on the line of another one. */
const MOST_NESTED_STARTS = 1_000;
/** Lines that make a heading of those before them. */
const MOST_UNDERLINES = 1_000;
/** Lines that go on with the paragraph of a quote or list without its sign. */
const LONGEST_LOOSE_RUN = 3_000;
/** Cells that short rows of a table are filled up with, beyond one for each character of the text. */
const MOST_FILLED_CELLS = 10_000;

const BLOCK_SIGNS = /^(?:[ \t]*(?:>|(?:[-+*]|\d{1,9}[.)])(?=[ \t]|$)))*/;
const UNDERLINE = /^[ \t]*(?:=+|-+)[ \t]*$/;
const TABLE_RULE = /^[ \t]*\|?[ \t]*:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)*\|?[ \t]*$/;

export function assertReadable(text: string): void {
  const refuse = (reason: string) => {
    throw new Error(reason);
  };
  if (text.length > MOST_CHARACTERS) refuse("There is too much text without a heading.");
  let nestedStarts = 0;
  let underlines = 0;
  let looseRun = 0;
  let isWithinBlock = false;
  let columns = 0;
  let cells = 0;
  for (const line of text.split("\n")) {
    const [signs = ""] = BLOCK_SIGNS.exec(line) ?? [];
    const rest = line.slice(signs.length);
    const depth = signs.match(/[^\s\d]/g)?.length ?? 0;
    const isBlank = rest.trim() === "";
    if (depth > DEEPEST_NESTING) refuse("Quotes and lists are nested too deep.");
    nestedStarts += Math.max(0, depth - 1);

    isWithinBlock = !isBlank && (isWithinBlock || depth > 0);
    looseRun = isWithinBlock && depth === 0 ? looseRun + 1 : 0;

    if (UNDERLINE.test(rest)) underlines++;
    if (isBlank) columns = 0;
    else if (rest.includes("-") && TABLE_RULE.test(rest)) columns = rest.split("|").length;
    cells += columns;

    if (nestedStarts > MOST_NESTED_STARTS) refuse("Too many lists begin within lists.");
    if (underlines > MOST_UNDERLINES) refuse("There are too many underlined headings.");
    if (looseRun > LONGEST_LOOSE_RUN) refuse("A paragraph has too many lines.");
    if (cells > text.length + MOST_FILLED_CELLS) refuse("A table has too many empty cells.");
  }
}

const MOST_SIGNS = 2_000;
/** The parser has codes below zero for line endings, and above these for tabs. */
const LAST_LINE_ENDING = -3;

/**
 * The parser compares each of these signs with all before it in its paragraph. After the two thousandth, what follows
 * on the line is plain.
 */
export function remarkLimitSigns(this: Processor): void {
  const signs = new WeakMap<TokenizeContext, number>();
  const plainRest: Construct = {
    name: "plainRest",
    tokenize(effects, ok, nok) {
      const count = (signs.get(this) ?? 0) + 1;
      signs.set(this, count);
      const consume: State = (code) => {
        if (code === null || code <= LAST_LINE_ENDING) {
          effects.exit("data");
          return ok(code);
        }
        effects.consume(code);
        return consume;
      };
      return (code) => {
        if (count <= MOST_SIGNS) return nok(code);
        effects.enter("data");
        return consume(code);
      };
    },
  };
  const data = this.data();
  data.micromarkExtensions ??= [];
  data.micromarkExtensions.push({
    text: Object.fromEntries(Array.from("*_~[]!", (sign) => [sign.charCodeAt(0), plainRest])),
  });
}
