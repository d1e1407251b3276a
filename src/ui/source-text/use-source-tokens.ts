import { useEffect, useState } from "react";
import type { SourceToken } from "./highlighter";
import { useIsDarkMode } from "./use-is-dark-mode";

/** Lines are coloured and drawn in blocks of this many, so that a change touches few of them. */
export const BLOCK_LINES = 100;

type TokenBlocks = readonly (readonly SourceToken[][] | undefined)[];
type Colouring = { lines: readonly string[] | null; blocks: TokenBlocks; finished: boolean };
const NOTHING_YET: Colouring = { lines: null, blocks: [], finished: false };

/** The colours of a text, block by block as they are found; `finished` when no more will come. */
export function useSourceTokens(lines: readonly string[], language: string): Omit<Colouring, "lines"> {
  const dark = useIsDarkMode();
  const [colouring, setColouring] = useState(NOTHING_YET);

  useEffect(() => {
    const leaving = new AbortController();
    const tokens: SourceToken[][] = [];
    let shown = 0;
    const show = (finished: boolean) => {
      const complete = finished
        ? Math.ceil(tokens.length / BLOCK_LINES)
        : Math.floor(tokens.length / BLOCK_LINES);
      const fresh: readonly SourceToken[][][] = Array.from({ length: complete - shown }, (_, index) =>
        tokens.slice((shown + index) * BLOCK_LINES, (shown + index + 1) * BLOCK_LINES),
      );
      if (fresh.length === 0 && !finished) return;
      const from = shown;
      shown = complete;
      setColouring((before) => {
        // Until they are replaced, the colours of the other theme are better than none.
        const blocks = before.lines === lines ? [...before.blocks] : [];
        fresh.forEach((block, index) => {
          blocks[from + index] = block;
        });
        return { lines, blocks, finished };
      });
    };

    import("./highlighter")
      .then(({ tokenizeInSlices }) =>
        tokenizeInSlices(lines, {
          language,
          dark,
          signal: leaving.signal,
          onLines: (_, found) => {
            for (const line of found) tokens.push(line);
            show(false);
          },
        }),
      )
      .catch((error) => console.warn("[highlighter] The text stays plain:", error))
      .then(() => {
        if (!leaving.signal.aborted) show(true);
      });
    return () => leaving.abort();
  }, [lines, language, dark]);

  return colouring.lines === lines ? colouring : NOTHING_YET;
}
