/*
 * Draws one block of a diff as rows, with comments and the caller's children placed between them.
 * The block's height is worked out first from the column widths of its lines, and goes to ListPart
 * together with a function that draws the rows. When that function runs, changed words are
 * compared over the whole block, then keys and lines are walked by one index. A row gets its own
 * tokens, marks and flags rather than the sets they come from, so its memo can skip it when a
 * selection or comment elsewhere changes.
 */
import { type CSSProperties, Fragment, memo, type ReactNode, useMemo } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { ListPart } from "@/ui/list-part";
import { rem } from "@/ui/rem";
import type { SourceToken } from "@/ui/source-text/highlighter";
import { lineContent, pieceRowsOf, ROW_HEIGHT, rowsOf, type TextRange } from "@/ui/source-text/line-content";
import { indentColumns } from "@/ui/source-text/source-lines";
import type { DiffHunk, DiffLineChange } from "../file-diff";
import type { ChosenLines, CommentedLines, LineComposer } from "../inline-comments/commented-lines";
import { CommentsBelowLine } from "../inline-comments/comments-below-line";
import { type DiffLineKey, lineAnchorOfKey } from "../selection/diff-selection";
import { changedWords } from "./changed-words";
import type { DiffBlock } from "./diff-rows";
import type { BlockTokens } from "./use-diff-tokens";

/** In pixels. */
const HUNK_HEADER_HEIGHT = 28;

interface DiffLinesProps {
  block: DiffBlock;
  fileId: string;
  /**
   * Looked up by line object and not by key, so it must be made from the very objects in
   * block.lines. Without it the rows are still drawn, but with no tokens.
   */
  tokens: BlockTokens | undefined;
  /** How many columns a row has; infinite when lines don't wrap. */
  columns: number;
  showLineEnds: boolean;
  /** Undefined when no line of the block is selected. */
  selected: ReadonlySet<DiffLineKey> | undefined;
  /**
   * The ends of the whole selection, which may lie in other blocks. A block in the middle of a
   * long selection matches neither, so none of its rows draws a top or bottom edge.
   */
  selectionEnds: readonly [first: DiffLineKey | undefined, last: DiffLineKey | undefined];
  filePath: string;
  /** Undefined when nobody has said anything about lines of the block. */
  commented: CommentedLines | undefined;
  /** Undefined when the comment that is being written isn't about lines of the block. */
  composing: ChosenLines | undefined;
  composer: LineComposer;
  /** Stands on the last selected line. */
  children: ReactNode;
}

/** Some lines of a file's diff. */
export const DiffLines = memo(function DiffLines({
  wanted,
  ...lines
}: DiffLinesProps & {
  /** Draw them at once, and not only when people come near them. */
  wanted: boolean;
}) {
  const { block, columns } = lines;
  // The height has to be known before any row exists. A block of 50 lines that take one row each,
  // with a hunk header, comes to 50 * ROW_HEIGHT + 28.
  const rows = block.widths.reduce((sum, width) => sum + rowsOf(width, columns), 0);
  const height = rows * ROW_HEIGHT + (block.hunk ? HUNK_HEADER_HEIGHT : 0);
  return (
    <ListPart
      wanted={wanted}
      text={block.text}
      height={height}
      rowHeight={ROW_HEIGHT}
      className={`pl-(--gutter-width) text-muted ${Number.isFinite(columns) ? "whitespace-pre-wrap wrap-anywhere" : "whitespace-pre"}`}
    >
      {() => <DrawnDiffLines {...lines} height={height} />}
    </ListPart>
  );
});

/** The browser leaves out what is out of view; for that it is told the height that the lines will have. */
function DrawnDiffLines({
  block: { hunk, lines, keys },
  fileId,
  tokens,
  columns,
  showLineEnds,
  selected,
  selectionEnds,
  filePath,
  commented,
  composing,
  composer,
  children,
  height,
}: DiffLinesProps & { height: number }) {
  // diffRows keeps the same lines array for a file, so selecting or commenting doesn't compare the
  // words again.
  const marks = useMemo(() => changedWords(lines), [lines]);
  // The height covers the rows and the hunk header but no comments, so a block with comments or an
  // open writing box is laid out in full.
  const holdsComments = composing !== undefined || commented !== undefined;
  // What stands on the rows must not be cut off at the edge of the block.
  const style: CSSProperties =
    children || holdsComments
      ? {}
      : { contentVisibility: "auto", containIntrinsicSize: `auto none auto ${rem(height)}` };
  return (
    <div style={style}>
      {hunk && <DiffHunkHeaderRow hunk={hunk} />}
      {keys.map((key, index) => {
        const line = lines[index];
        if (!line) return null;
        const ending = commented?.ending.get(key);
        // The writing box stands below a single line, however many it is about. It also opens
        // where there are no comments yet: the list is then empty.
        const isComposing = composing?.below === key;
        return (
          <Fragment key={key}>
            <DiffLineRow
              line={line}
              lineKey={key}
              fileId={fileId}
              tokens={tokens?.get(line)}
              marks={marks.get(line)}
              wrap={Number.isFinite(columns)}
              pieceRows={pieceRowsOf(line.text, columns)}
              showLineEnd={showLineEnds}
              selected={selected?.has(key) === true}
              beginsSelection={key === selectionEnds[0]}
              endsSelection={key === selectionEnds[1]}
              isCommented={commented?.covered.has(key) === true}
            />
            {key === selectionEnds[1] && children}
            {(ending || isComposing) && (
              <CommentsBelowLine
                lineId={lineAnchorOfKey(fileId, key)}
                filePath={filePath}
                comments={ending ?? []}
                composing={isComposing ? composing : undefined}
                onAdd={() => composer.openOn(key)}
                onClose={composer.close}
                onReopen={composer.reopen}
              />
            )}
          </Fragment>
        );
      })}
    </div>
  );
}

function DiffHunkHeaderRow({ hunk }: { hunk: DiffHunk }) {
  // h-7 is 28 pixels at a root font size of 16, the same as HUNK_HEADER_HEIGHT. If only one of
  // them changes, the height foretold for the block is off.
  return (
    <div className="flex h-7 items-center border-y border-line bg-raised text-xs text-muted select-none [:first-child>&]:border-t-0">
      <span className="sticky left-0 max-w-[100cqw] truncate px-3">{hunk.content}</span>
    </div>
  );
}

const ROW_CLASSES = {
  add: "bg-added [--mark:var(--added-strong)]",
  del: "bg-removed [--mark:var(--removed-strong)]",
  normal: "bg-surface",
} as const;
/**
 * From the md breakpoint up, the numbers stay in place while text scrolls sideways beneath them.
 * z-1 lifts them over that text but keeps them under the selection's overlay at z-2.
 */
const GUTTER_CLASSES =
  "flex shrink-0 cursor-pointer self-stretch bg-inherit text-muted select-none hover:text-ink in-data-selected:text-ink md:sticky md:left-0 md:z-1";
/**
 * --number-width comes from DiffTable. Two of these and the sign's 3ch add up to --gutter-width.
 */
const NUMBER_CLASSES = "w-(--number-width) pr-[1ch] text-right";
/** A phone has room for one number. */
const OTHER_NUMBER_CLASSES = `${NUMBER_CLASSES} max-md:hidden`;
const SIGNS = { add: "+", del: "-", normal: " " } as const;

const DiffLineRow = memo(function DiffLineRow({
  line,
  lineKey,
  fileId,
  tokens,
  marks,
  wrap,
  pieceRows,
  showLineEnd,
  selected,
  beginsSelection,
  endsSelection,
  isCommented,
}: {
  line: DiffLineChange;
  lineKey: DiffLineKey;
  fileId: string;
  tokens: SourceToken[] | undefined;
  marks: readonly TextRange[] | undefined;
  wrap: boolean;
  pieceRows: number;
  showLineEnd: boolean;
  selected: boolean;
  beginsSelection: boolean;
  endsSelection: boolean;
  isCommented: boolean;
}) {
  const { type } = line;
  // One carriage return at the end is taken off before drawing. line.text keeps it, which is how
  // the CR label can still be decided below.
  const text = line.text.replace(/\r$/, "");
  const oldNumber = type === "normal" ? line.ln1 : type === "del" ? line.ln : undefined;
  const newNumber = type === "normal" ? line.ln2 : type === "add" ? line.ln : undefined;
  // An indent of 4 pads the whole text by 4ch and pulls the first row back by as much. Its own
  // spaces then lead to column 4, where the wrapped rows begin too.
  const indent = wrap && pieceRows === 0 ? indentColumns(text) : 0;
  const content = lineContent(text, { tokens, wrap, pieceRows, marks });
  return (
    <div
      id={lineAnchorOfKey(fileId, lineKey)}
      data-line-key={lineKey}
      data-selected={selected || undefined}
      tabIndex={-1}
      className={`relative flex scroll-my-28 outline-none -outline-offset-2 in-data-by-keyboard:focus-visible:outline-solid ${ROW_CLASSES[type]}`}
    >
      <span
        data-line-number
        className={mergeClassNames(GUTTER_CLASSES, isCommented && "shadow-[inset_-2px_0_var(--accent)]")}
      >
        <span className={type === "del" ? NUMBER_CLASSES : OTHER_NUMBER_CLASSES}>{oldNumber}</span>
        <span className={type === "del" ? OTHER_NUMBER_CLASSES : NUMBER_CLASSES}>{newNumber}</span>
        <span className="w-[3ch] text-center">{SIGNS[type]}</span>
      </span>
      <span
        className={
          wrap ? "min-w-0 flex-1 pr-2 whitespace-pre-wrap wrap-anywhere" : "flex-1 pr-2 whitespace-pre"
        }
        style={indent > 0 ? { paddingLeft: `${indent}ch`, textIndent: `-${indent}ch` } : undefined}
      >
        {text !== "" && content}
        {showLineEnd && type !== "normal" && line.text.endsWith("\r") && <LineEnd>CR</LineEnd>}
        {line.notUtf8 && type !== "normal" && <LineEnd>not UTF-8</LineEnd>}
        {line.noNewline && <LineEnd>No newline at end of file</LineEnd>}
        {/* The line feed of an empty line: what follows it would have a row of its own. */}
        {text === "" && content}
      </span>
      {selected && (
        <span
          className={mergeClassNames(
            "pointer-events-none absolute inset-0 z-2 border-l-2 border-accent bg-accent/15",
            beginsSelection && "border-t",
            endsSelection && "border-b",
          )}
        />
      )}
    </div>
  );
});

/** What can't be seen in the text, and isn't part of it. */
function LineEnd({ children }: { children: ReactNode }) {
  // select-none keeps the label out of text that people select.
  return (
    <span className="ml-[1ch] rounded-sm border border-line-strong px-1 font-sans text-xs text-muted select-none">
      {children}
    </span>
  );
}
