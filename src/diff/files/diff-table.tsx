/*
 * Lays out the blocks of one file's diff and decides how much each of them has to know. The width
 * of the table, less the gutter, gives the columns in which lines wrap; without wrapping, the
 * content is made as wide as the widest line and scrolls sideways. Selection, comments and the
 * writing box arrive for the whole file and are passed on only to blocks that hold one of their
 * lines, so that the memo of the other blocks holds.
 */
import { type CSSProperties, type ReactNode, useRef } from "react";
import { useDrawnParts } from "@/ui/list-part";
import { useIsMobile } from "@/ui/mobile-layout";
import { TAB_SIZE } from "@/ui/source-text/source-lines";
import { StickyHorizontalScrollbar } from "@/ui/source-text/sticky-horizontal-scrollbar";
import { useTextColumns } from "@/ui/source-text/use-text-columns";
import type { ChosenLines, CommentedLines, LineComposer } from "../inline-comments/commented-lines";
import type { DiffLineKey } from "../selection/diff-selection";
import { DiffLines } from "./diff-lines";
import type { DiffRows } from "./diff-rows";
import type { BlockTokens } from "./use-diff-tokens";

/**
 * One array for all blocks without a selected line: a new one on each render would defeat the memo
 * of DiffLines.
 */
const NO_ENDS = [undefined, undefined] as const;
const DRAWN_BLOCKS = { first: 2, most: 20 };

/** The changed lines of a file with their numbers, and what stands on the last selected one. */
export function DiffTable({
  fileId,
  rows: { blocks, hasLongLines, widest, lastNumber, mixesLineEnds },
  tokens,
  wrap: wrapWanted,
  selected,
  linkedLine,
  filePath,
  commented,
  composing,
  composer,
  children,
}: {
  /** The anchor of the file, below which its lines have theirs. */
  fileId: string;
  rows: DiffRows;
  tokens: readonly (BlockTokens | undefined)[];
  /**
   * Only a wish: on a phone lines don't wrap whatever it says, and elsewhere a file without long
   * lines wraps even when it is false.
   */
  wrap: boolean;
  selected: ReadonlySet<DiffLineKey>;
  /** Stands at once, to be brought into view. */
  linkedLine: DiffLineKey | undefined;
  filePath: string;
  commented: CommentedLines | undefined;
  composing: ChosenLines | undefined;
  composer: LineComposer;
  children: ReactNode;
}) {
  // On a phone little would stand beside the numbers: lines are read by moving them aside.
  const wrap = !useIsMobile() && (wrapWanted || !hasLongLines);
  const table = useRef<HTMLDivElement>(null);
  const drawn = useDrawnParts(blocks.length, DRAWN_BLOCKS);
  // For a last number of 1234 this is 4 + 2 = 6, one column of which is the padding on the right.
  // The gutter is then 2 * 6 + 3 = 15, and a table of 120 columns leaves 105 for text.
  const numberColumns = String(lastNumber).length + 2;
  const gutterColumns = 2 * numberColumns + 3;
  const columns = useTextColumns(table) - gutterColumns;
  // A Set keeps the order of insertion, so the keys must have been added in line order for these
  // to be the ends of the selection.
  const selectedKeys = [...selected];
  const [firstSelected, lastSelected] = [selectedKeys[0], selectedKeys.at(-1)];
  const style: CSSProperties & Record<"--number-width" | "--gutter-width", string> = {
    tabSize: TAB_SIZE,
    "--number-width": `${numberColumns}ch`,
    "--gutter-width": `${gutterColumns}ch`,
  };
  return (
    <div ref={table} className="font-mono text-sm leading-[1.6]" style={style}>
      <StickyHorizontalScrollbar
        className={wrap ? "@container overflow-x-clip" : "@container overflow-x-auto"}
      >
        <div style={wrap ? undefined : { minWidth: `${gutterColumns + widest + 2}ch`, width: "100%" }}>
          {blocks.map((block, index) => {
            const holdsSelected = selected.size > 0 && block.keys.some((key) => selected.has(key));
            // May be undefined or 0 as well as a boolean, so use it as a condition and don't
            // render it.
            const holdsComments =
              commented?.covered.size && block.keys.some((key) => commented.covered.has(key));
            const holdsComposer = composing !== undefined && block.keys.includes(composing.below);
            // Only this block gets the floating buttons. Their holder has no height and follows
            // the last selected row, so they reach upwards over the lines and push nothing down.
            const holdsLast = lastSelected !== undefined && block.keys.includes(lastSelected);
            return (
              <DiffLines
                key={block.keys[0]}
                block={block}
                fileId={fileId}
                wanted={index < drawn || (linkedLine !== undefined && block.keys.includes(linkedLine))}
                tokens={tokens[index]}
                columns={wrap ? columns : Number.POSITIVE_INFINITY}
                showLineEnds={mixesLineEnds}
                selected={holdsSelected ? selected : undefined}
                selectionEnds={holdsSelected ? [firstSelected, lastSelected] : NO_ENDS}
                filePath={filePath}
                commented={holdsComments ? commented : undefined}
                composing={holdsComposer ? composing : undefined}
                composer={composer}
              >
                {holdsLast && (
                  <div className="sticky left-0 z-10 h-0 w-[100cqw]">
                    <div className="absolute right-2 bottom-0 flex rounded-md border bg-surface font-sans shadow-float">
                      {children}
                    </div>
                  </div>
                )}
              </DiffLines>
            );
          })}
        </div>
      </StickyHorizontalScrollbar>
    </div>
  );
}
