import { Fragment, type ReactNode } from "react";
import { rem } from "../rem";
import type { SourceToken } from "./highlighter";
import { textColumns } from "./source-lines";
import { inWrittenOrder } from "./written-order";

/** In pixels: 13 px type at a line height of 1.6. */
export const ROW_HEIGHT = 20.8;
/** Longer lines are drawn in pieces, of which the browser lays out only those in view. */
const PIECE_LENGTH = 2_000;

/** How many rows a line of that width takes where so many columns fit. */
export function rowsOf(width: number, columns: number): number {
  return Math.max(1, Math.ceil(width / Math.max(columns, 1)));
}

/** For a line so long that it is drawn in pieces: how many rows one of them takes. 0 for all others. */
export function pieceRowsOf(line: string, columns: number): number {
  return line.length > PIECE_LENGTH ? rowsOf(PIECE_LENGTH, columns) : 0;
}

/** From one character of a line to another, which is not part of it. */
export type TextRange = readonly [start: number, end: number];

/** What a line shows: its text in colours, or plain pieces when it is very long. */
export function lineContent(
  line: string,
  {
    tokens,
    wrap,
    pieceRows,
    marks = [],
  }: {
    tokens: readonly SourceToken[] | undefined;
    wrap: boolean;
    pieceRows: number;
    /** Parts to point out, in order. */
    marks?: readonly TextRange[];
  },
): ReactNode {
  // A line feed keeps the height of an empty row.
  if (line === "") return "\n";
  if (pieceRows > 0) return linePieces(line, wrap, pieceRows);
  if (marks.length === 0) return tokens ? tokens.map(coloured) : inWrittenOrder(line);

  const parts: ReactNode[] = [];
  let shown = 0;
  for (const [start, end] of marks) {
    parts.push(<Fragment key={shown}>{tokensBetween(line, tokens, shown, start).map(coloured)}</Fragment>);
    parts.push(
      <mark key={start} className="rounded-sm bg-(--mark) text-inherit">
        {tokensBetween(line, tokens, start, end).map(coloured)}
      </mark>,
    );
    shown = end;
  }
  parts.push(
    <Fragment key={shown}>{tokensBetween(line, tokens, shown, line.length).map(coloured)}</Fragment>,
  );
  return parts;
}

function coloured({ content, color }: SourceToken, index: number): ReactNode {
  if (color === undefined) return inWrittenOrder(content);
  return (
    <span key={index} style={{ color }}>
      {inWrittenOrder(content)}
    </span>
  );
}

function tokensBetween(
  line: string,
  tokens: readonly SourceToken[] | undefined,
  start: number,
  end: number,
): SourceToken[] {
  if (!tokens) return [{ content: line.slice(start, end) }];
  let at = 0;
  return tokens.flatMap(({ content, color }) => {
    const part = content.slice(Math.max(start - at, 0), Math.max(end - at, 0));
    at += content.length;
    return part === "" ? [] : [{ content: part, color }];
  });
}

/** The pieces stand in the flow of the line: copied text has no breaks between them. */
function linePieces(line: string, wrap: boolean, pieceRows: number): ReactNode {
  return Array.from({ length: Math.ceil(line.length / PIECE_LENGTH) }, (_, index) => {
    const piece = line.slice(index * PIECE_LENGTH, (index + 1) * PIECE_LENGTH);
    const width = wrap ? "100%" : `${textColumns(piece)}ch`;
    return (
      <span
        // biome-ignore lint/suspicious/noArrayIndexKey: a piece is its place in the line
        key={index}
        className="inline-block align-top"
        style={{
          width,
          contentVisibility: "auto",
          containIntrinsicSize: `auto none auto ${rem(pieceRows * ROW_HEIGHT)}`,
        }}
      >
        {inWrittenOrder(piece)}
      </span>
    );
  });
}
