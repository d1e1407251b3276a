import { type CSSProperties, type ReactNode, useRef } from "react";
import { useIsMobile } from "@/ui/mobile-layout";
import { TAB_SIZE } from "@/ui/source-text/source-lines";
import { StickyHorizontalScrollbar } from "@/ui/source-text/sticky-horizontal-scrollbar";
import { useTextColumns } from "@/ui/source-text/use-text-columns";
import { useGrowingCount } from "@/ui/use-growing-count";
import type { DiffLineKey } from "../selection/diff-selection";
import { DiffLines } from "./diff-lines";
import type { DiffRows } from "./diff-rows";
import type { BlockTokens } from "./use-diff-tokens";

const NO_ENDS = [undefined, undefined] as const;
const BLOCKS_AT_A_TIME = { first: 2, step: 4 };

/** The changed lines of a file with their numbers, and what floats at the end of the selected ones. */
export function DiffTable({
  filePath,
  rows: { blocks, hasLongLines, widest, lastNumber, mixesLineEnds },
  tokens,
  wrap: wrapWanted,
  selected,
  linkedLine,
  children,
}: {
  filePath: string;
  rows: DiffRows;
  tokens: readonly (BlockTokens | undefined)[];
  wrap: boolean;
  selected: ReadonlySet<DiffLineKey>;
  /** Stands at once, to be brought into view. */
  linkedLine: DiffLineKey | undefined;
  children: ReactNode;
}) {
  // On a phone little would stand beside the numbers: lines are read by moving them aside.
  const wrap = !useIsMobile() && (wrapWanted || !hasLongLines);
  const table = useRef<HTMLDivElement>(null);
  const built = useGrowingCount(blocks.length, blocks, BLOCKS_AT_A_TIME);
  const numberColumns = String(lastNumber).length + 2;
  const gutterColumns = 2 * numberColumns + 3;
  const columns = useTextColumns(table) - gutterColumns;
  const selectedKeys = [...selected];
  const [firstSelected, lastSelected] = [selectedKeys[0], selectedKeys.at(-1)];
  const style: CSSProperties & Record<"--number-width", string> = {
    tabSize: TAB_SIZE,
    "--number-width": `${numberColumns}ch`,
  };
  return (
    <div ref={table} className="font-mono text-sm leading-[1.6]" style={style}>
      <StickyHorizontalScrollbar
        className={wrap ? "@container overflow-x-clip" : "@container overflow-x-auto"}
      >
        <div style={wrap ? undefined : { minWidth: `${gutterColumns + widest + 2}ch`, width: "100%" }}>
          {blocks.map((block, index) => {
            const holdsSelected = block.keys.some((key) => selected.has(key));
            const holdsLast = lastSelected !== undefined && block.keys.includes(lastSelected);
            return (
              <DiffLines
                key={block.keys[0]}
                block={block}
                filePath={filePath}
                built={index < built || (linkedLine !== undefined && block.keys.includes(linkedLine))}
                tokens={tokens[index]}
                columns={wrap ? columns : Number.POSITIVE_INFINITY}
                showLineEnds={mixesLineEnds}
                selected={holdsSelected ? selected : undefined}
                selectionEnds={holdsSelected ? [firstSelected, lastSelected] : NO_ENDS}
              >
                {holdsLast && (
                  <div className="sticky left-0 z-10 h-0 w-[100cqw]">
                    <div className="absolute top-1 right-2 flex rounded-md border bg-surface font-sans shadow-float">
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
