import { groupBy } from "@/lib/group-by";

/** Links to lines of a file or of its diff. Paths that differ only in their special characters share an anchor. */
const sanitisePath = (path: string) => path.replace(/[^A-Za-z0-9_-]/g, "_");

export type DiffSide = "new" | "del";

export function codeLineAnchorId(path: string, line: number): string {
  return `code-${sanitisePath(path)}_L${line}`;
}

export function codeLineRangeHash(path: string, first: number, last: number): string {
  return `#${codeLineAnchorId(path, first)}${first === last ? "" : `-L${last}`}`;
}

export function diffFileAnchorId(path: string): string {
  return `diff-${sanitisePath(path)}`;
}

/**
 * The anchors of a diff's files. Where several would share one, each also tells the characters that an anchor can't
 * hold, by their numbers.
 */
export function diffFileAnchorIds(paths: readonly string[]): string[] {
  const pathsById = groupBy(new Set(paths), diffFileAnchorId);
  return paths.map((path) => {
    const id = diffFileAnchorId(path);
    if (pathsById.get(id)?.length === 1) return id;
    const lost = path.match(/[^A-Za-z0-9-]/g) ?? [];
    return `${id}~${lost.map((character) => character.charCodeAt(0).toString(16)).join(".")}`;
  });
}

const sideMark = (side: DiffSide) => (side === "del" ? "DL" : "L");

/** A line below the anchor of its file. */
export function diffLineAnchorId(fileId: string, line: number, side: DiffSide): string {
  return `${fileId}_${sideMark(side)}${line}`;
}

/** A range that begins with deleted lines may end on one that stayed: its last line then has a side of its own. */
export function diffLineRangeHash(
  fileId: string,
  first: number,
  last: number,
  side: DiffSide,
  lastSide: DiffSide = side,
): string {
  const isOneLine = first === last && side === lastSide;
  const end = isOneLine ? "" : `-${sideMark(lastSide)}${last}`;
  return `#${diffLineAnchorId(fileId, first, side)}${end}`;
}

/** The lines that an anchor names, in the order in which it names them; `lineId` is the anchor of the first. */
type AnchoredLines = { lineId: string; startLine: number; endLine: number };
type NoLines = { lineId: null; startLine: null; endLine: null };
const NO_LINES: NoLines = { lineId: null, startLine: null, endLine: null };

function anchoredLines(lineId: string, start: string, end: string | undefined): AnchoredLines {
  return { lineId, startLine: Number(start), endLine: Number(end ?? start) };
}

type CodeLineAnchor = { sanitisedPath: string } & (AnchoredLines | NoLines);

export function parseCodeLineAnchor(hash: string): CodeLineAnchor | null {
  const anchor = hash.replace(/^#/, "");
  if (!anchor.startsWith("code-")) return null;
  const match = /^(code-(.*?)_L(\d+))(?:-L(\d+))?$/.exec(anchor);
  const [, lineId, sanitisedPath, start, end] = match ?? [];
  if (lineId === undefined || sanitisedPath === undefined || start === undefined) {
    return { sanitisedPath: anchor.slice("code-".length), ...NO_LINES };
  }
  return { sanitisedPath, ...anchoredLines(lineId, start, end) };
}

/** `side` is that of the first line. */
export type DiffLineAnchor = { cardId: string } & (
  | (AnchoredLines & { side: DiffSide; endSide: DiffSide })
  | (NoLines & { side: null })
);

export function parseDiffLineAnchor(hash: string): DiffLineAnchor | null {
  const anchor = hash.replace(/^#/, "");
  if (!anchor.startsWith("diff-")) return null;
  const match = /^((diff-.*?)_(DL|L)(\d+))(?:-(DL|L)(\d+))?$/.exec(anchor);
  const [, lineId, cardId, mark, start, endMark = mark, end] = match ?? [];
  if (lineId === undefined || cardId === undefined || start === undefined) {
    return { cardId: anchor, side: null, ...NO_LINES };
  }
  const sideOf = (sideMark: string | undefined): DiffSide => (sideMark === "DL" ? "del" : "new");
  return { cardId, side: sideOf(mark), endSide: sideOf(endMark), ...anchoredLines(lineId, start, end) };
}

/** Whether an anchor's path can stand for this file. */
export function anchorNamesPath(anchor: CodeLineAnchor, path: string): boolean {
  return anchor.sanitisedPath === sanitisePath(path);
}
