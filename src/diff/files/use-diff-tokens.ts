import { useEffect, useState } from "react";
import { groupBy } from "@/lib/group-by";
import type { SourceToken } from "@/ui/source-text/highlighter";
import { useIsDarkMode } from "@/ui/source-text/use-is-dark-mode";
import type { DiffLineChange } from "../file-diff";
import type { DiffBlock } from "./diff-rows";

/** The colours of a block's lines, as far as they are known. */
export type BlockTokens = ReadonlyMap<DiffLineChange, SourceToken[]>;

/** A line to colour; one without a block is there only for those after it. */
interface TextLine {
  text: string;
  line?: DiffLineChange;
  block?: number;
}

/** Whether a hunk begins within a comment of several lines: it ends one, or goes on with stars throughout. */
function beginsInComment(lines: readonly TextLine[]): boolean {
  const edge = lines.find(({ text }) => /^\s*(\/\*|\*+\/\s*$)/.test(text));
  return edge ? !edge.text.trimStart().startsWith("/") : lines.every(({ text }) => /^\s*\*( |$)/.test(text));
}

/**
 * The old or the new text, as far as the diff shows it. Each is coloured by itself, or a quotation mark that was
 * replaced would turn the rest of the file into a text in quotes.
 */
function textOf(blocks: readonly DiffBlock[], changed: "add" | "del") {
  const text: TextLine[] = [];
  const newStarts = new Set<number>();
  let hunk: TextLine[] = [];
  const endHunk = () => {
    if (hunk.some(({ line }) => line?.type === changed || changed === "add")) {
      newStarts.add(text.length);
      if (beginsInComment(hunk)) text.push({ text: "/*" });
      for (const line of hunk) text.push(line);
    }
    hunk = [];
  };
  for (const [block, { hunk: begun, lines }] of blocks.entries()) {
    if (begun) endHunk();
    for (const line of lines) {
      if (line.type === changed || line.type === "normal") hunk.push({ text: line.text, line, block });
    }
  }
  endHunk();
  return { text, newStarts };
}

interface Colouring {
  blocks: readonly DiffBlock[] | null;
  tokens: readonly (BlockTokens | undefined)[];
}

/** The colours of a diff's lines, block by block as they are found. */
export function useDiffTokens(blocks: readonly DiffBlock[], language: string): Colouring["tokens"] {
  const dark = useIsDarkMode();
  const [colouring, setColouring] = useState<Colouring>({ blocks: null, tokens: [] });

  useEffect(() => {
    if (blocks.length === 0 || language === "text") return;
    const leaving = new AbortController();
    const show = (found: readonly (readonly [TextLine, SourceToken[]])[]) => {
      const byBlock = groupBy(found, ([{ block }]) => block);
      setColouring((before) => {
        // Until they are replaced, the colours of the other theme are better than none.
        const tokens = before.blocks === blocks ? [...before.tokens] : [];
        for (const [block, lines] of byBlock) {
          if (block === undefined) continue;
          const fresh = lines.flatMap(([{ line }, colours]) => (line ? [[line, colours] as const] : []));
          tokens[block] = new Map([...(tokens[block] ?? []), ...fresh]);
        }
        return { blocks, tokens };
      });
    };
    const colour = async () => {
      const { tokenizeInSlices } = await import("@/ui/source-text/highlighter");
      for (const changed of ["add", "del"] as const) {
        const { text, newStarts } = textOf(blocks, changed);
        /** Blocks are shown when they are complete: each time costs their drawing. */
        let waiting: [TextLine, SourceToken[]][] = [];
        await tokenizeInSlices(
          text.map((line) => line.text),
          {
            language,
            dark,
            signal: leaving.signal,
            newStarts,
            onLines: (first, found) => {
              found.forEach((colours, index) => {
                const line = text[first + index];
                // What the new text shows too has its colours from there.
                if (line && (changed === "add" || line.line?.type === "del")) waiting.push([line, colours]);
              });
              const unfinished = text[first + found.length]?.block;
              const complete = waiting.filter(([{ block }]) => block !== unfinished);
              waiting = waiting.filter(([{ block }]) => block === unfinished);
              if (complete.length > 0) show(complete);
            },
          },
        );
        if (leaving.signal.aborted) return;
      }
    };
    colour().catch((error) => console.warn("[highlighter] The diff stays plain:", error));
    return () => leaving.abort();
  }, [blocks, language, dark]);

  return colouring.blocks === blocks ? colouring.tokens : [];
}
