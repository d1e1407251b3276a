import type { Root } from "mdast";
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { htmlText } from "micromark-core-commonmark";
import { gfm } from "micromark-extension-gfm";
import type { Code, Extension, State, TokenizeContext } from "micromark-util-types";

const LESS_THAN = "<".charCodeAt(0);
const QUESTION_MARK = "?".charCodeAt(0);
const EXCLAMATION_MARK = "!".charCodeAt(0);

/** For each paragraph, the signs after "<" or "<!" that opened something without an end. */
const withoutEnd = new WeakMap<TokenizeContext, Set<Code>>();

/**
 * HTML within a line. The parser's own rule looks for the end of every "<?" in all that follows, so that a few kilobytes
 * of them take seconds. Here the first one without an end speaks for those after it.
 */
const htmlInLines: Extension = {
  disable: { null: ["htmlText"] },
  text: {
    [LESS_THAN]: {
      name: "htmlInLines",
      tokenize(effects, ok, nok) {
        const vain = withoutEnd.get(this) ?? new Set();
        withoutEnd.set(this, vain);
        let opening: Code = null;
        const open =
          (read: State | undefined): State =>
          (code) => {
            opening = code;
            return vain.has(code) ? nok(code) : read?.(code);
          };
        const start = htmlText.tokenize.call(this, effects, ok, (code) => {
          if (code === null && opening !== null) vain.add(opening);
          return nok(code);
        });
        return (lessThan) => {
          const read = start(lessThan);
          return (code) => {
            if (code === EXCLAMATION_MARK) return open(read?.(code) ?? undefined);
            return code === QUESTION_MARK ? open(read ?? undefined)(code) : read?.(code);
          };
        };
      },
    },
  },
};

/** The one dialect of Markdown here: with tables, tasks, footnotes, and addresses that are links by themselves. */
export function parseMarkdown(text: string): Root {
  return fromMarkdown(text, { extensions: [gfm(), htmlInLines], mdastExtensions: [gfmFromMarkdown()] });
}
