/*
 * Shows a file's text with line numbers, colours, line selection and optional wrapping. The text
 * is cut into lines and these into blocks of BLOCK_LINES, the unit in which tokens arrive and rows
 * are built. Blocks are built a few at a time, and those still waiting only hold their height. The
 * line selection is kept for the whole text and cut down to each block's share, and the buttons
 * for it appear in the block where it ends.
 */
import { WrapText } from "lucide-react";
import { type CSSProperties, type KeyboardEvent, memo, useMemo, useRef, useState } from "react";
import { Button } from "../controls/button";
import { Tooltip, TooltipContent, TooltipTrigger } from "../controls/tooltip";
import { useCopyWithRecovery } from "../feedback/use-copy-with-recovery";
import { useGrowingCount } from "../use-growing-count";
import { CodeLines } from "./code-lines";
import { CopyLinesButton, CopyPermalinkButton } from "./copy-selection-buttons";
import { languageForFilename } from "./file-language";
import { hasLongLine, shownLines, TAB_SIZE, textColumns } from "./source-lines";
import { StickyHorizontalScrollbar } from "./sticky-horizontal-scrollbar";
import { useLineSelection } from "./use-line-selection";
import { BLOCK_LINES, useSourceTokens } from "./use-source-tokens";
import { useTextColumns } from "./use-text-columns";
import { isWrapShortcut } from "./wrap-shortcut";

/** The first block fills a window, and stands at once; the others follow. */
const BLOCKS_AT_A_TIME = { first: 1, step: 2 };

/** The text of a file, coloured, with numbered lines to select, to copy and to link to. */
export const HighlightedCodeBlock = memo(function HighlightedCodeBlock({
  code,
  filename,
  filePath,
}: {
  code: string;
  filename?: string;
  /** The path in the repository, which makes the lines' anchors; without it no line can be linked to. */
  filePath?: string;
}) {
  const block = useRef<HTMLDivElement>(null);
  // This and the widths are kept between renders because CodeLines is memoised and compares props
  // by identity: a new array would draw every block again at each change of the selection.
  const lines = useMemo(() => shownLines(code), [code]);
  const wrappable = useMemo(() => hasLongLine(lines), [lines]);
  const widths = useMemo(() => lines.map(textColumns), [lines]);
  // A reduce, since spreading a very long array into Math.max can exceed the limit on arguments.
  const widest = useMemo(() => widths.reduce((most, width) => Math.max(most, width), 0), [widths]);
  const { blocks, finished } = useSourceTokens(lines, filename ? languageForFilename(filename) : "text");

  const [wrapWanted, setWrap] = useState(true);
  // A text without long lines counts as wrapped whatever was chosen, so it gets neither the button
  // nor a minimum width.
  const wrap = wrapWanted || !wrappable;
  // The digits of the highest line number and two more: 1200 lines give 6 columns.
  const numberColumns = String(lines.length).length + 2;
  // What is left for the text. The last 1 is the padding between number and text in each row: 100
  // measured columns and 1200 lines leave 93.
  const columns = useTextColumns(block) - numberColumns - 1;

  const { range, linkedLine, handlers } = useLineSelection(block, filePath);
  const selectedText = () =>
    range
      ? code
          .split("\n")
          .slice(range.first - 1, range.last)
          .join("\n")
      : "";
  const copy = useCopyWithRecovery();
  const onKeyDown = (event: KeyboardEvent) => {
    // Without selected lines the browser's own copying goes on undisturbed.
    if ((event.ctrlKey || event.metaKey) && event.key === "c" && range) {
      event.preventDefault();
      copy(selectedText());
    } else if (wrappable && isWrapShortcut(event)) {
      event.preventDefault();
      setWrap(!wrap);
    }
  };

  const blockCount = Math.ceil(lines.length / BLOCK_LINES);
  const built = useGrowingCount(blockCount, lines, BLOCKS_AT_A_TIME);
  const linkedBlock = linkedLine === undefined ? -1 : Math.floor((linkedLine - 1) / BLOCK_LINES);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: lines are selected by mouse; the keyboard copies them
    <div
      ref={block}
      tabIndex={-1}
      className="group/code relative pb-2.5 font-mono text-sm leading-[1.6] outline-none"
      style={numbersOf(numberColumns)}
      onKeyDown={onKeyDown}
      {...handlers}
    >
      {wrappable && <WrapButton wrap={wrap} onToggle={() => setWrap(!wrap)} />}
      <StickyHorizontalScrollbar className={wrap ? "overflow-x-clip" : undefined}>
        <div style={wrap ? undefined : { minWidth: `${numberColumns + widest + 2}ch`, width: "100%" }}>
          {Array.from({ length: blockCount }, (_, index) => {
            const first = index * BLOCK_LINES + 1;
            // The last block may be short: 250 lines in blocks of 100 would end with 201 to 250.
            const last = Math.min(first + BLOCK_LINES - 1, lines.length);
            const from = range ? Math.max(range.first, first) : 0;
            const to = range ? Math.min(range.last, last) : 0;
            // True for a single block. In earlier ones the share ends before the selection does;
            // in later ones it is crossed, though to equals range.last there as well.
            const holdsActions = filePath !== undefined && range !== null && range.last === to && from <= to;
            return (
              <CodeLines
                // biome-ignore lint/suspicious/noArrayIndexKey: a block is its place in the text
                key={index}
                lines={lines}
                widths={widths}
                first={first}
                last={last}
                built={index < built || index === linkedBlock}
                tokens={blocks[index]}
                pending={!finished}
                filePath={filePath}
                columns={wrap ? columns : Number.POSITIVE_INFINITY}
                selectedFrom={from <= to ? from : 0}
                selectedTo={from <= to ? to : 0}
              >
                {holdsActions && (
                  <div className="relative z-10 h-0">
                    {/* As high as the row and the room below the last one: what leaves the file's card is cut off. */}
                    <div className="absolute right-2 -bottom-2.5 flex rounded-md border bg-surface shadow-float">
                      <CopyLinesButton getText={selectedText} />
                      <CopyPermalinkButton filePath={filePath} startLine={range.first} endLine={range.last} />
                    </div>
                  </div>
                )}
              </CodeLines>
            );
          })}
        </div>
      </StickyHorizontalScrollbar>
    </div>
  );
});

/**
 * Each row's number column takes its width from this custom property, so the text starts at the
 * same place in all blocks.
 */
function numbersOf(columns: number): CSSProperties & Record<"--number-width", string> {
  return { tabSize: TAB_SIZE, "--number-width": `${columns}ch` };
}

/**
 * The label names what a press will do, while aria-pressed tells the present state.
 */
function WrapButton({ wrap, onToggle }: { wrap: boolean; onToggle: () => void }) {
  const change = wrap ? "Disable" : "Enable";
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button
          variant="outline"
          size="icon"
          aria-label={`${change} word wrap`}
          aria-pressed={wrap}
          onClick={onToggle}
          // Where it always shows it has a row of its own: it would cover the end of the first lines.
          className="absolute top-1.5 right-2 z-10 size-7 text-muted opacity-0 group-hover/code:opacity-100 focus-visible:opacity-100 pointer-coarse:static pointer-coarse:my-1.5 pointer-coarse:mr-2 pointer-coarse:ml-auto pointer-coarse:flex pointer-coarse:opacity-100"
        >
          <WrapText aria-hidden />
        </Button>
      </TooltipTrigger>
      <TooltipContent>{change} word wrap (Alt+Z)</TooltipContent>
    </Tooltip>
  );
}
