/**
 * Which lines of two texts differ, told the way git tells it: the fewest lines that make one text from the other,
 * and where a change could stand in several places, the one where people would say it was made.
 */
export interface ChangedLines {
  /** 1 for each line of the older text that the newer one lacks. */
  old: Uint8Array;
  /** 1 for each line of the newer text that the older one lacks. */
  new: Uint8Array;
}

/** Stops between steps, so that a comparison of large texts can be spread over time. */
export function* compareLines(
  oldLines: readonly string[],
  newLines: readonly string[],
): Generator<void, ChangedLines> {
  if (oldLines.length === 0 || newLines.length === 0) {
    return { old: new Uint8Array(oldLines.length).fill(1), new: new Uint8Array(newLines.length).fill(1) };
  }
  const numbers = new Map<string, number>();
  const oldIds = yield* numberLines(oldLines, numbers);
  const newIds = yield* numberLines(newLines, numbers);
  const changed = { old: new Uint8Array(oldIds.length), new: new Uint8Array(newIds.length) };
  yield* findChanges(oldIds, newIds, changed);
  yield* placeChanges(oldLines, oldIds, changed.old, gapsWithChanges(changed.new));
  yield* placeChanges(newLines, newIds, changed.new, gapsWithChanges(changed.old));
  return changed;
}

/** Changed lines of both texts, up to the next line that they share. */
export interface Change {
  oldStart: number;
  oldEnd: number;
  newStart: number;
  newEnd: number;
}

export function changesOf(changed: ChangedLines): Change[] {
  const changes: Change[] = [];
  let oldLine = 0;
  let newLine = 0;
  while (oldLine < changed.old.length || newLine < changed.new.length) {
    const change = { oldStart: oldLine, oldEnd: oldLine, newStart: newLine, newEnd: newLine };
    while (changed.old[change.oldEnd]) change.oldEnd++;
    while (changed.new[change.newEnd]) change.newEnd++;
    if (change.oldEnd > oldLine || change.newEnd > newLine) changes.push(change);
    oldLine = change.oldEnd + 1;
    newLine = change.newEnd + 1;
  }
  return changes;
}

const LINES_AT_A_TIME = 5_000;

/** Each with its line feed, so that a last line without one differs from the same line with it. */
export function* linesOf(text: string): Generator<void, string[]> {
  const lines: string[] = [];
  for (let start = 0; start < text.length; ) {
    const end = text.indexOf("\n", start) + 1 || text.length;
    lines.push(text.slice(start, end));
    start = end;
    if (lines.length % LINES_AT_A_TIME === 0) yield;
  }
  return lines;
}

/** Equal lines get equal numbers, which are quick to compare. */
export function* numberLines(
  lines: readonly string[],
  numbers: Map<string, number>,
): Generator<void, Int32Array> {
  const ids = new Int32Array(lines.length);
  for (const [index, line] of lines.entries()) {
    const id = numbers.get(line) ?? numbers.size;
    if (id === numbers.size) numbers.set(line, id);
    ids[index] = id;
    if (index % LINES_AT_A_TIME === 0) yield;
  }
  return ids;
}

/** A power of two near the square root. */
function roughRoot(value: number): number {
  let root = 1;
  for (let rest = value; rest > 0; rest = Math.floor(rest / 4)) root *= 2;
  return root;
}

/** Marks the fewest lines that make one text from the other. */
export function* findChanges(oldIds: Int32Array, newIds: Int32Array, changed: ChangedLines): Generator<void> {
  const shorter = Math.min(oldIds.length, newIds.length);
  let start = 0;
  while (start < shorter && oldIds[start] === newIds[start]) start++;
  let tail = 0;
  while (tail < shorter - start && oldIds.at(-1 - tail) === newIds.at(-1 - tail)) tail++;

  yield;
  const old = linesToMatch(oldIds, newIds, start, oldIds.length - tail, changed.old);
  yield;
  const fresh = linesToMatch(newIds, oldIds, start, newIds.length - tail, changed.new);
  yield* matchLines(old, fresh, changed);
}

/** The lines that take part in the comparison: their numbers, and where they stand in their text. */
interface Candidates {
  ids: Int32Array;
  places: Int32Array;
}

const UNMATCHED = 0;
const MATCHED = 1;
const COMMON = 2;
/** A line that stands more often than this in the other text is too common to tell anything by itself. */
const MOST_MATCHES = 1024;

/**
 * Lines that the other text lacks are changed for certain. So are common ones in the middle of them, such as a
 * closing brace within a rewritten function: to match it with some other brace would tear the change apart.
 */
function linesToMatch(
  ids: Int32Array,
  otherIds: Int32Array,
  start: number,
  end: number,
  changed: Uint8Array,
): Candidates {
  const occurrences = new Map<number, number>();
  for (const id of otherIds) occurrences.set(id, (occurrences.get(id) ?? 0) + 1);
  const common = Math.min(roughRoot(ids.length), MOST_MATCHES);
  const kinds = new Uint8Array(end - start);
  for (let line = start; line < end; line++) {
    const count = occurrences.get(ids[line] ?? -1) ?? 0;
    kinds[line - start] = count === 0 ? UNMATCHED : count >= common ? COMMON : MATCHED;
  }
  const places: number[] = [];
  for (let line = start; line < end; line++) {
    const kind = kinds[line - start];
    if (kind === UNMATCHED || (kind === COMMON && standsAmongUnmatched(kinds, line - start)))
      changed[line] = 1;
    else places.push(line);
  }
  return { ids: Int32Array.from(places, (place) => ids[place] ?? -1), places: Int32Array.from(places) };
}

const NEIGHBOURHOOD = 100;

function standsAmongUnmatched(kinds: Uint8Array, index: number): boolean {
  const above = neighbours(kinds, index, -1);
  if (above.unmatched === 0) return false;
  const below = neighbours(kinds, index, 1);
  if (below.unmatched === 0) return false;
  const unmatched = above.unmatched + below.unmatched;
  const common = above.common + below.common;
  return common * 4 < common + unmatched;
}

/** What stands between the line, itself included, and the next one that has few matches. */
function neighbours(kinds: Uint8Array, index: number, step: 1 | -1): { unmatched: number; common: number } {
  const counts = { unmatched: 0, common: 1 };
  for (let distance = 1; distance <= NEIGHBOURHOOD; distance++) {
    const kind = kinds[index + distance * step];
    if (kind === UNMATCHED) counts.unmatched++;
    else if (kind === COMMON) counts.common++;
    else break;
  }
  return counts;
}

/** A part of both texts still to be compared. */
interface Box {
  oldStart: number;
  oldEnd: number;
  newStart: number;
  newEnd: number;
  /** It is known to hold few changes, so there is no need to give up early. */
  small: boolean;
}

/** From this many changes on a comparison may give up finding the fewest, or it could take minutes. */
const LEAST_PATIENCE = 256;

/**
 * Myers' algorithm in linear space: the search goes from both ends, and where it meets, the texts are split into
 * two smaller pairs.
 */
function* matchLines(old: Candidates, fresh: Candidates, changed: ChangedLines): Generator<void> {
  const [a, b] = [old.ids, fresh.ids];
  const diagonals = a.length + b.length + 3;
  const search: Search = {
    a,
    b,
    forward: new Int32Array(diagonals),
    backward: new Int32Array(diagonals),
    origin: b.length + 1,
    patience: Math.max(roughRoot(diagonals), LEAST_PATIENCE),
  };
  const boxes: Box[] = [{ oldStart: 0, oldEnd: a.length, newStart: 0, newEnd: b.length, small: false }];
  for (let box = boxes.pop(); box; box = boxes.pop()) {
    let { oldStart, oldEnd, newStart, newEnd, small } = box;
    while (oldStart < oldEnd && newStart < newEnd && a[oldStart] === b[newStart]) {
      oldStart++;
      newStart++;
    }
    while (oldStart < oldEnd && newStart < newEnd && a[oldEnd - 1] === b[newEnd - 1]) {
      oldEnd--;
      newEnd--;
    }
    if (oldStart === oldEnd || newStart === newEnd) {
      for (const place of fresh.places.subarray(newStart, newEnd)) changed.new[place] = 1;
      for (const place of old.places.subarray(oldStart, oldEnd)) changed.old[place] = 1;
      continue;
    }
    const split = yield* findSplit(search, { oldStart, oldEnd, newStart, newEnd, small });
    boxes.push(
      { oldStart, oldEnd: split.old, newStart, newEnd: split.new, small: split.smallBefore },
      { oldStart: split.old, oldEnd, newStart: split.new, newEnd, small: split.smallAfter },
    );
  }
}

interface Search {
  a: Int32Array;
  b: Int32Array;
  /** How far into the older text each diagonal was followed from the start, and from the end. */
  forward: Int32Array;
  backward: Int32Array;
  /** The place of diagonal 0, on which both texts are at the same line. */
  origin: number;
  patience: number;
}

interface Split {
  old: number;
  new: number;
  smallBefore: boolean;
  smallAfter: boolean;
}

function* findSplit(search: Search, box: Box): Generator<void, Split> {
  const { a, b, forward, backward, origin } = search;
  const { oldStart, oldEnd, newStart, newEnd } = box;
  const lowest = oldStart - newEnd;
  const highest = oldEnd - newStart;
  const first = oldStart - newStart;
  const last = oldEnd - newEnd;
  const meetsForward = (first - last) % 2 !== 0;
  let [fromLow, fromHigh, backLow, backHigh] = [first, first, last, last];
  forward[origin + first] = oldStart;
  backward[origin + last] = oldEnd;
  const found = (old: number, diagonal: number): Split => ({
    old,
    new: old - diagonal,
    smallBefore: true,
    smallAfter: true,
  });

  for (let changes = 1; ; changes++) {
    // Diagonals beyond the corners of the box are left out again.
    if (fromLow > lowest) forward[origin + --fromLow - 1] = -1;
    else fromLow++;
    if (fromHigh < highest) forward[origin + ++fromHigh + 1] = -1;
    else fromHigh--;
    for (let diagonal = fromHigh; diagonal >= fromLow; diagonal -= 2) {
      const below = forward[origin + diagonal - 1] ?? -1;
      const above = forward[origin + diagonal + 1] ?? -1;
      let x = below >= above ? below + 1 : above;
      while (x < oldEnd && x - diagonal < newEnd && a[x] === b[x - diagonal]) x++;
      forward[origin + diagonal] = x;
      const met = meetsForward && diagonal >= backLow && diagonal <= backHigh;
      if (met && (backward[origin + diagonal] ?? 0) <= x) return found(x, diagonal);
    }

    if (backLow > lowest) backward[origin + --backLow - 1] = FAR;
    else backLow++;
    if (backHigh < highest) backward[origin + ++backHigh + 1] = FAR;
    else backHigh--;
    for (let diagonal = backHigh; diagonal >= backLow; diagonal -= 2) {
      const below = backward[origin + diagonal - 1] ?? FAR;
      const above = backward[origin + diagonal + 1] ?? FAR;
      let x = below < above ? below : above - 1;
      while (x > oldStart && x - diagonal > newStart && a[x - 1] === b[x - diagonal - 1]) x--;
      backward[origin + diagonal] = x;
      const met = !meetsForward && diagonal >= fromLow && diagonal <= fromHigh;
      if (met && x <= (forward[origin + diagonal] ?? 0)) return found(x, diagonal);
    }

    yield;
    if (!box.small && changes >= search.patience) {
      return furthest(search, box, [fromLow, fromHigh], [backLow, backHigh]);
    }
  }
}

const FAR = 0x7fffffff;

/** Where the search has got furthest from either end: a good place to split what differs too much. */
function furthest(
  { forward, backward, origin }: Search,
  { oldStart, oldEnd, newStart, newEnd }: Box,
  [fromLow, fromHigh]: [number, number],
  [backLow, backHigh]: [number, number],
): Split {
  let fromStart = { old: oldStart, new: newStart, way: -1 };
  for (let diagonal = fromHigh; diagonal >= fromLow; diagonal -= 2) {
    const old = Math.min(forward[origin + diagonal] ?? 0, oldEnd, newEnd + diagonal);
    const way = old - oldStart + (old - diagonal - newStart);
    if (way > fromStart.way) fromStart = { old, new: old - diagonal, way };
  }
  let fromEnd = { old: oldEnd, new: newEnd, way: -1 };
  for (let diagonal = backHigh; diagonal >= backLow; diagonal -= 2) {
    const old = Math.max(backward[origin + diagonal] ?? 0, oldStart, newStart + diagonal);
    const way = oldEnd - old + (newEnd - (old - diagonal));
    if (way > fromEnd.way) fromEnd = { old, new: old - diagonal, way };
  }
  const { old, new: fresh } = fromEnd.way < fromStart.way ? fromStart : fromEnd;
  return {
    old,
    new: fresh,
    smallBefore: fromEnd.way < fromStart.way,
    smallAfter: fromEnd.way >= fromStart.way,
  };
}

/** For each number of unchanged lines: whether changed lines follow after that many. */
export function gapsWithChanges(changed: Uint8Array): Uint8Array {
  const gaps = new Uint8Array(changed.length + 1);
  let unchanged = 0;
  for (const line of changed) {
    if (line) gaps[unchanged] = 1;
    else unchanged++;
  }
  return gaps;
}

/**
 * A run of changed lines can often stand some lines higher or lower: an added function may begin with its own first
 * line or with the closing brace above it. Each run is moved to where the other text has changed lines too, else
 * to where the indentation says that something begins; without the texts of the lines, as low as it can stand.
 */
export function* placeChanges(
  lines: readonly string[] | undefined,
  ids: Int32Array,
  changed: Uint8Array,
  otherGaps: Uint8Array,
): Generator<void> {
  const isChanged = (line: number) => changed[line] === 1;
  /** How many unchanged lines stand above the run. Moving it past one of them changes that by one. */
  let gap = 0;
  for (let start = 0; start < ids.length; start++) {
    if (!isChanged(start)) {
      gap++;
      continue;
    }
    let end = start + 1;
    while (isChanged(end)) end++;
    const moveUp = () => {
      if (start === 0 || ids[start - 1] !== ids[end - 1]) return false;
      changed[--start] = 1;
      changed[--end] = 0;
      gap--;
      while (start > 0 && isChanged(start - 1)) start--;
      return true;
    };
    const moveDown = () => {
      if (end === ids.length || ids[start] !== ids[end]) return false;
      changed[start++] = 0;
      changed[end++] = 1;
      gap++;
      while (isChanged(end)) end++;
      return true;
    };

    let length: number;
    let highestEnd: number;
    let alongside: boolean;
    do {
      // A run that meets its neighbour takes it in, and may then move further.
      length = end - start;
      while (moveUp());
      highestEnd = end;
      alongside = otherGaps[gap] === 1;
      while (moveDown()) alongside ||= otherGaps[gap] === 1;
    } while (length !== end - start);

    if (alongside) {
      while (otherGaps[gap] !== 1) moveUp();
    } else if (lines && highestEnd < end) {
      const best = mostNaturalEnd(lines, length, highestEnd, end);
      while (end > best) moveUp();
    }
    start = end - 1;
    yield;
  }
}

const FURTHEST_MOVE = 100;

/** The last of the best places for the end of a run. */
function mostNaturalEnd(lines: readonly string[], length: number, highest: number, lowest: number): number {
  let best: { end: number; depth: number; penalty: number } | undefined;
  for (let end = Math.max(highest, lowest - length - 1, lowest - FURTHEST_MOVE); end <= lowest; end++) {
    const above = boundary(lines, end - length);
    const below = boundary(lines, end);
    const depth = above.depth + below.depth;
    const penalty = above.penalty + below.penalty;
    if (!best || DEPTH_WEIGHT * Math.sign(depth - best.depth) + penalty <= best.penalty) {
      best = { end, depth, penalty };
    }
  }
  return best?.end ?? lowest;
}

/** Being less indented counts for more than most of the penalties below, which were weighed on many real changes. */
const DEPTH_WEIGHT = 60;
const MOST_BLANK_LINES = 20;
const MOST_INDENT = 200;

/** How well a run may begin or end above the given line: the less deep and the less penalty, the better. */
function boundary(lines: readonly string[], line: number): { depth: number; penalty: number } {
  const indent = indentOf(lines[line]);
  const above = nextIndent(lines, line, -1);
  const below = nextIndent(lines, line, 1);
  const blankBelow = indent === null ? 1 + below.blankLines : 0;
  const blankLines = above.blankLines + blankBelow;
  const depth = indent ?? below.indent;

  let penalty = -30 * blankLines + 6 * blankBelow;
  if (above.indent === null && above.blankLines === 0) penalty += 1;
  if (line >= lines.length) penalty += 21;
  if (depth !== null && above.indent !== null) {
    const afterBlank = blankLines > 0;
    if (depth > above.indent) penalty += afterBlank ? 10 : -4;
    else if (depth < above.indent) {
      const opensBlock = below.indent !== null && below.indent > depth;
      if (afterBlank) penalty += 17;
      else penalty += opensBlock ? 24 : 23;
    }
  }
  return { depth: depth ?? -1, penalty };
}

/** The indentation of the nearest line that isn't blank. */
function nextIndent(lines: readonly string[], from: number, step: 1 | -1) {
  let blankLines = 0;
  for (let line = from + step; line >= 0 && line < lines.length; line += step) {
    const indent = indentOf(lines[line]);
    if (indent !== null) return { indent, blankLines };
    blankLines++;
    if (blankLines === MOST_BLANK_LINES) return { indent: 0, blankLines };
  }
  return { indent: null, blankLines };
}

/** In columns with tabs of 8; null for a blank line. */
function indentOf(line = ""): number | null {
  let columns = 0;
  for (const character of line) {
    if (character === " ") columns++;
    else if (character === "\t") columns += 8 - (columns % 8);
    else if (character !== "\r" && character !== "\n") return columns;
    if (columns >= MOST_INDENT) return MOST_INDENT;
  }
  return null;
}
