import { looksBinary } from "@/lib/file-kind";
import { groupBy } from "@/lib/group-by";
import { type ChangedFile, isRegularFile, type StoredFile } from "./file-diff";

/** How alike two files are is told in whole numbers up to this one, so that there are ties. */
const SAME = 60_000;
/** A file that keeps less of its content is another file. */
const ALIKE = SAME / 2;
/** Files that kept their name need not be compared with all others when they are as alike as this. */
const ALIKE_BY_NAME = (SAME * 3) / 4;
/** So many pairs of files are compared at most; with more of them, only those that kept their name are found. */
export const MOST_PAIRS = 1_000_000;
/** So many files are remembered as the possible source of another one. */
const MOST_CANDIDATES = 4;

const nameOf = (file: StoredFile) => file.path.slice(file.path.lastIndexOf("/") + 1);

type Change = ChangedFile<StoredFile>;

/** The files that went and those that came, for as long as nobody knows that they belong together. */
class Moves {
  readonly deleted: Set<StoredFile>;
  readonly added: Set<StoredFile>;
  private readonly sources = new Map<StoredFile, StoredFile>();

  constructor(private readonly changes: readonly Change[]) {
    // Where several files could belong together, the order decides: git's own, not that of people.
    const inOrder = (files: StoredFile[]) => new Set(files.sort((a, b) => (a.path < b.path ? -1 : 1)));
    this.deleted = inOrder(changes.flatMap(({ before, after }) => (after ? [] : [before])));
    this.added = inOrder(changes.flatMap(({ before, after }) => (before ? [] : [after])));
  }

  join(before: StoredFile, after: StoredFile): void {
    if (!this.deleted.has(before) || !this.added.has(after)) return;
    this.deleted.delete(before);
    this.added.delete(after);
    this.sources.set(after, before);
  }

  /** What was moved is a single change now. */
  result(): readonly Change[] {
    const moved = new Set(this.sources.values());
    return this.changes.flatMap((change): Change[] => {
      if (!change.after) return moved.has(change.before) ? [] : [change];
      const before = this.sources.get(change.after);
      return before ? [{ before, after: change.after }] : [change];
    });
  }
}

/** Finds the files that were moved as they were. */
export function* findMovedFiles(changes: readonly Change[]): Generator<void, readonly Change[]> {
  const moves = new Moves(changes);
  const deletedByContent = groupBy(moves.deleted, ({ hash }) => hash);
  for (const after of moves.added) {
    const same = (deletedByContent.get(after.hash) ?? []).filter(
      (before) =>
        moves.deleted.has(before) &&
        (before.mode === after.mode || (isRegularFile(before) && isRegularFile(after))),
    );
    const before = same.find((file) => nameOf(file) === nameOf(after)) ?? same[0];
    if (before) moves.join(before, after);
    yield;
  }
  return moves.result();
}

/**
 * Finds the files that were changed while they were moved: first those that kept their name, then whichever are most
 * alike. `contents` holds what could be read, by id. All of it goes as git does it: other pairs of files would have
 * other numbers of changed lines.
 */
export function* findAlikeFiles(
  changes: readonly Change[],
  contents: ReadonlyMap<string, Uint8Array>,
): Generator<void, readonly Change[]> {
  const moves = new Moves(changes);
  const fingerprints = new Map<StoredFile, Fingerprint>();
  if (moves.deleted.size === 0 || moves.added.size === 0) return changes;
  for (const file of [...moves.deleted, ...moves.added]) {
    const content = isRegularFile(file) ? contents.get(file.hash) : undefined;
    fingerprints.set(file, content ? fingerprint(content) : NO_FINGERPRINT);
    yield;
  }
  const fingerprintOf = (file: StoredFile) => fingerprints.get(file) ?? NO_FINGERPRINT;

  const onlyOneByName = (files: Iterable<StoredFile>) => {
    const byName = new Map<string, StoredFile | null>();
    for (const file of files) byName.set(nameOf(file), byName.has(nameOf(file)) ? null : file);
    return byName;
  };
  const deletedByName = onlyOneByName(moves.deleted);
  for (const [name, after] of onlyOneByName(moves.added)) {
    const before = deletedByName.get(name);
    if (!before || !after) continue;
    const [likeness = 0] = (yield* compareWith([fingerprintOf(before)]))(fingerprintOf(after));
    if (likeness >= ALIKE_BY_NAME) moves.join(before, after);
    yield;
  }

  if (moves.deleted.size * moves.added.size > MOST_PAIRS) return moves.result();
  const sources = [...moves.deleted];
  const likenessesOf = yield* compareWith(sources.map(fingerprintOf));
  const candidates: Candidate[] = [];
  for (const after of moves.added) {
    const best: Candidate[] = [];
    for (const [index, likeness] of likenessesOf(fingerprintOf(after)).entries()) {
      const before = sources[index];
      if (before) rememberBest(best, { before, after, likeness });
    }
    candidates.push(...best);
    yield;
  }
  candidates.sort(byRank);
  for (const { before, after, likeness } of candidates) if (likeness >= ALIKE) moves.join(before, after);
  return moves.result();
}

interface Candidate {
  before: StoredFile;
  after: StoredFile;
  likeness: number;
}

const keepsName = ({ before, after }: Candidate) => Number(nameOf(before) === nameOf(after));

/** The most alike first, and among those the ones that kept their name. */
const byRank = (a: Candidate, b: Candidate) => b.likeness - a.likeness || keepsName(b) - keepsName(a);

/** Puts the candidate in the place of the worst one, if it is better. */
function rememberBest(best: Candidate[], candidate: Candidate): void {
  if (best.length < MOST_CANDIDATES) {
    best.push(candidate);
    return;
  }
  const worst = best.reduce((lowest, other) => (byRank(other, lowest) > 0 ? other : lowest));
  if (byRank(worst, candidate) > 0) best[best.indexOf(worst)] = candidate;
}

/** How many bytes of a text stand in each of its lines; long lines count in pieces. */
interface Fingerprint {
  size: number;
  bytesByLine: ReadonlyMap<number, number>;
}

const NO_FINGERPRINT: Fingerprint = { size: 0, bytesByLine: new Map() };
const LONGEST_PIECE = 64;

function fingerprint(content: Uint8Array): Fingerprint {
  const isText = !looksBinary(content);
  const bytesByLine = new Map<number, number>();
  let hash = 0;
  let length = 0;
  const endPiece = () => {
    if (length > 0) bytesByLine.set(hash, (bytesByLine.get(hash) ?? 0) + length);
    hash = 0;
    length = 0;
  };
  for (let at = 0; at < content.length; at++) {
    const byte = content[at] ?? 0;
    if (isText && byte === 0x0d && content[at + 1] === 0x0a) continue; // other line ends make no other file
    hash = (Math.imul(hash, 31) + byte) | 0;
    length++;
    if (byte === 0x0a || length === LONGEST_PIECE) endPiece();
  }
  endPiece();
  return { size: content.length, bytesByLine };
}

/** Tells of any other text how alike it is to each of these: the share of the larger one that stands in both. */
function* compareWith(texts: readonly Fingerprint[]): Generator<void, (other: Fingerprint) => number[]> {
  /** Which of the texts have a line, and how many bytes of it. */
  const holders = new Map<number, { text: number; bytes: number }[]>();
  for (const [text, { bytesByLine }] of texts.entries()) {
    for (const [line, bytes] of bytesByLine) {
      const known = holders.get(line);
      if (known) known.push({ text, bytes });
      else holders.set(line, [{ text, bytes }]);
    }
    yield;
  }
  return (other) => {
    const shared = new Float64Array(texts.length);
    for (const [line, bytes] of other.bytesByLine) {
      for (const holder of holders.get(line) ?? []) {
        shared[holder.text] = (shared[holder.text] ?? 0) + Math.min(bytes, holder.bytes);
      }
    }
    return texts.map(({ size }, text) => {
      const larger = Math.max(size, other.size);
      if (Math.min(size, other.size) * 2 < larger) return 0;
      return Math.floor(((shared[text] ?? 0) * SAME) / Math.max(larger, 1));
    });
  };
}
