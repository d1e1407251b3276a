import { type CSSProperties, Fragment, memo, type ReactNode } from "react";
import { mergeClassNames } from "../class-names";
import { rem } from "../rem";
import type { SourceToken } from "./highlighter";
import { codeLineAnchorId } from "./line-anchors";
import { lineContent, pieceRowsOf, ROW_HEIGHT, rowsOf } from "./line-content";
import { indentColumns } from "./source-lines";

/**
 * Some of a text's lines. The browser leaves out what is out of view, but still finds text in it; for that it is
 * told the height that the lines will have.
 */
export const CodeLines = memo(function CodeLines({
  lines,
  widths,
  first,
  last,
  built,
  tokens,
  pending,
  filePath,
  columns,
  selectedFrom,
  selectedTo,
  children,
}: {
  lines: readonly string[];
  /** How many columns each line takes. */
  widths: readonly number[];
  first: number;
  last: number;
  /** False while the lines wait for their turn: their place is kept. */
  built: boolean;
  tokens: readonly SourceToken[][] | undefined;
  /** Colours may still come. */
  pending: boolean;
  filePath: string | undefined;
  /** How many columns a row has; infinite when lines don't wrap. */
  columns: number;
  selectedFrom: number;
  selectedTo: number;
  /** Stands after the last selected line. */
  children: ReactNode;
}) {
  const rows = widths.slice(first - 1, last).reduce((sum, width) => sum + rowsOf(width, columns), 0);
  const height = rem(rows * ROW_HEIGHT);
  if (!built) return <div style={{ height }} />;

  // What floats over the rows must not be cut off at the end of the block.
  const style: CSSProperties = children
    ? {}
    : { contentVisibility: "auto", containIntrinsicSize: `auto none auto ${height}` };
  return (
    <div style={style} className={mergeClassNames(!tokens && pending && "opacity-90")}>
      {lines.slice(first - 1, last).map((line, index) => {
        const number = first + index;
        return (
          <Fragment key={number}>
            <CodeRow
              number={number}
              id={filePath === undefined ? undefined : codeLineAnchorId(filePath, number)}
              line={line}
              tokens={tokens?.[index]}
              wrap={Number.isFinite(columns)}
              pieceRows={pieceRowsOf(line, columns)}
              selected={number >= selectedFrom && number <= selectedTo}
            />
            {number === selectedTo && children}
          </Fragment>
        );
      })}
    </div>
  );
});

const NUMBER_CLASSES =
  "w-(--number-width) shrink-0 cursor-pointer pr-[1ch] text-right text-muted select-none hover:text-ink in-data-selected:bg-accent-soft in-data-selected:text-ink";
const STUCK_NUMBER_CLASSES = `${NUMBER_CLASSES} sticky left-0 bg-surface`;

const CodeRow = memo(function CodeRow({
  number,
  id,
  line,
  tokens,
  wrap,
  pieceRows,
  selected,
}: {
  number: number;
  id: string | undefined;
  line: string;
  tokens: SourceToken[] | undefined;
  wrap: boolean;
  /** For a line so long that it is drawn in pieces: how many rows one of them takes. */
  pieceRows: number;
  selected: boolean;
}) {
  const indent = wrap && pieceRows === 0 ? indentColumns(line) : 0;
  return (
    <div
      id={id}
      data-line={number}
      data-selected={selected || undefined}
      className="flex data-selected:bg-accent-soft"
    >
      <span data-line-number className={wrap ? NUMBER_CLASSES : STUCK_NUMBER_CLASSES}>
        {number}
      </span>
      <span
        className={
          wrap
            ? "min-w-0 flex-1 pl-[1ch] whitespace-pre-wrap wrap-anywhere"
            : "flex-1 pl-[1ch] whitespace-pre"
        }
        style={indent > 0 ? { paddingLeft: `${indent + 1}ch`, textIndent: `-${indent}ch` } : undefined}
      >
        {lineContent(line, { tokens, wrap, pieceRows })}
      </span>
    </div>
  );
});
