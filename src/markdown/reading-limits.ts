import "remark-parse"; // tells unified of its extensions
import { attention } from "micromark-core-commonmark";
import type { Construct, TokenizeContext } from "micromark-util-types";
import type { Processor } from "unified";

// Some texts are written to keep their readers' browsers busy for minutes.

/** No text that people read has quotes and lists a hundred deep. */
const TOO_DEEP = /^(?:[ \t]*(?:>|(?:[-+*]|\d{1,9}[.)])[ \t])){100}/m;

/** Long texts are read part by part, from heading to heading. A part this long is data: reading it takes a minute. */
const TOO_LONG = 1_000_000;

export function assertReadable(text: string): void {
  if (text.length > TOO_LONG) throw new Error("There is too much text without a heading.");
  if (TOO_DEEP.test(text)) throw new Error("Quotes and lists are nested too deep.");
}

const ASTERISK = 42;
const UNDERSCORE = 95;
const MOST_MARKS = 1_000;

/**
 * Every asterisk and underscore is compared with all before it in its paragraph. Beyond the thousandth they stress
 * nothing.
 */
export function remarkLimitEmphasis(this: Processor): void {
  const marks = new WeakMap<TokenizeContext, number>();
  const emphasis: Construct = {
    ...attention,
    name: "limitedAttention",
    tokenize(effects, ok, nok) {
      const count = (marks.get(this) ?? 0) + 1;
      marks.set(this, count);
      return count > MOST_MARKS ? nok : attention.tokenize.call(this, effects, ok, nok);
    },
  };
  const data = this.data();
  data.micromarkExtensions ??= [];
  data.micromarkExtensions.push({
    text: { [ASTERISK]: emphasis, [UNDERSCORE]: emphasis },
    disable: { null: ["attention"] },
  });
}
