import { groupBy } from "@/lib/group-by";
import { hasZeroByte } from "./diff-stored-file";
import type { ChangedFile, StoredFile } from "./file-diff";

/** A file that keeps less of its content is another file. */
const LEAST_SIMILARITY = 0.5;
/** Files that kept their name need not be compared with all others when they are as alike as this. */
const SAME_NAME_SIMILARITY = 0.75;
/** So many pairs of files are compared at most. */
const MOST_PAIRS = 100_000;

const nameOf = (file: StoredFile) => file.path.slice(file.path.lastIndexOf("/") + 1);
const isRegularFile = ({ mode }: StoredFile) => mode.startsWith("100");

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
export function findMovedFiles(changes: readonly Change[]): readonly Change[] {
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
  }
  return moves.result();
}

/**
 * Finds the files that were changed while they were moved: first those that kept their name, then whichever are most
 * alike. `contents` holds what could be read, by id.
 */
export function* findAlikeFiles(
  changes: readonly Change[],
  contents: ReadonlyMap<string, Uint8Array>,
): Generator<void, readonly Change[]> {
  const moves = new Moves(changes);
  const fingerprints = new Map<string, Fingerprint>();
  const fingerprintOf = (file: StoredFile) => {
    const known = fingerprints.get(file.hash);
    const content = contents.get(file.hash);
    if (known || !content || !isRegularFile(file)) return known;
    const made = fingerprint(content);
    fingerprints.set(file.hash, made);
    return made;
  };
  const compare = (before: StoredFile, after: StoredFile) => {
    const [old, fresh] = [fingerprintOf(before), fingerprintOf(after)];
    return old && fresh ? similarityOf(old, fresh) : 0;
  };

  const onlyOneByName = (files: Iterable<StoredFile>) => {
    const byName = new Map<string, StoredFile | null>();
    for (const file of files) byName.set(nameOf(file), byName.has(nameOf(file)) ? null : file);
    return byName;
  };
  const deletedByName = onlyOneByName(moves.deleted);
  for (const [name, after] of onlyOneByName(moves.added)) {
    const before = deletedByName.get(name);
    if (before && after && compare(before, after) >= SAME_NAME_SIMILARITY) moves.join(before, after);
    yield;
  }

  if (moves.deleted.size * moves.added.size <= MOST_PAIRS) {
    const pairs: { before: StoredFile; after: StoredFile; similarity: number }[] = [];
    for (const after of moves.added) {
      for (const before of moves.deleted) {
        const similarity = compare(before, after);
        if (similarity >= LEAST_SIMILARITY) pairs.push({ before, after, similarity });
        yield;
      }
    }
    pairs.sort((a, b) => b.similarity - a.similarity);
    for (const { before, after } of pairs) moves.join(before, after);
  }
  return moves.result();
}

/** How many bytes of a text stand in each of its lines; long lines count in pieces. */
interface Fingerprint {
  size: number;
  bytesByLine: Map<number, number>;
}

const LONGEST_PIECE = 64;

function fingerprint(content: Uint8Array): Fingerprint {
  const isText = !hasZeroByte(content);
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

/** The share of the larger text that stands in the other one too. */
function similarityOf(a: Fingerprint, b: Fingerprint): number {
  const larger = Math.max(a.size, b.size);
  if (Math.min(a.size, b.size) < larger * LEAST_SIMILARITY) return 0;
  let shared = 0;
  for (const [line, bytes] of a.bytesByLine) shared += Math.min(bytes, b.bytesByLine.get(line) ?? 0);
  return shared / larger;
}
