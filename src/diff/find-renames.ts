import { groupBy } from "@/lib/group-by";
import type { TreeFileChange } from "./tree-diff";

/** A file as a diff lists it: one that was moved is a single change, and no longer one added and one deleted. */
export interface FileChange extends Omit<TreeFileChange, "status"> {
  status: TreeFileChange["status"] | "renamed";
  /** The old path of a renamed file. */
  basePath?: string;
  /** How much of a renamed file stayed the same, in percent. */
  similarity?: number;
}

/** A file that keeps less of its content is another file. */
const LEAST_SIMILARITY = 0.5;
/** Files that kept their name need not be compared with all others when they are as alike as this. */
const SAME_NAME_SIMILARITY = 0.75;
/** So many pairs of files are compared at most. */
const MOST_PAIRS = 100_000;

const nameOf = (path: string) => path.slice(path.lastIndexOf("/") + 1);
const isRegularFile = (mode: string) => mode.startsWith("100");

interface Pair {
  source: TreeFileChange;
  target: TreeFileChange;
  similarity: number;
}

/**
 * Finds the files that were moved, by their content: first those that didn't change on the way, then those that
 * kept their name, then whichever are most alike. `contents` holds what could be read, by id.
 */
export function* findRenames(
  changes: readonly TreeFileChange[],
  contents: ReadonlyMap<string, Uint8Array>,
): Generator<void, readonly FileChange[]> {
  const sources = new Set(changes.filter(({ status }) => status === "deleted"));
  const targets = new Set(changes.filter(({ status }) => status === "added"));
  const renames = new Map<TreeFileChange, Pair>();
  const take = (pair: Pair) => {
    if (!sources.has(pair.source) || !targets.has(pair.target)) return;
    sources.delete(pair.source);
    targets.delete(pair.target);
    renames.set(pair.target, pair);
  };

  const sourcesByContent = groupBy(sources, ({ baseHash }) => baseHash);
  for (const target of targets) {
    const same = (sourcesByContent.get(target.tipHash) ?? []).filter(
      (source) =>
        sources.has(source) &&
        (source.mode === target.mode || (isRegularFile(source.mode) && isRegularFile(target.mode))),
    );
    const source = same.find(({ path }) => nameOf(path) === nameOf(target.path)) ?? same[0];
    if (source) take({ source, target, similarity: 1 });
  }
  yield;

  const fingerprints = new Map<string, Fingerprint>();
  const fingerprintOf = ({ tipHash, baseHash, mode }: TreeFileChange) => {
    const id = tipHash ?? baseHash ?? "";
    const known = fingerprints.get(id);
    const content = contents.get(id);
    if (known || !content || !isRegularFile(mode)) return known;
    const made = fingerprint(content);
    fingerprints.set(id, made);
    return made;
  };
  const compare = (source: TreeFileChange, target: TreeFileChange): Pair => {
    const [before, after] = [fingerprintOf(source), fingerprintOf(target)];
    return { source, target, similarity: before && after ? similarityOf(before, after) : 0 };
  };

  const onlyOneByName = (files: Iterable<TreeFileChange>) => {
    const byName = new Map<string, TreeFileChange | null>();
    for (const file of files) byName.set(nameOf(file.path), byName.has(nameOf(file.path)) ? null : file);
    return byName;
  };
  const sourcesByName = onlyOneByName(sources);
  for (const [name, target] of onlyOneByName(targets)) {
    const source = sourcesByName.get(name);
    if (!source || !target) continue;
    const pair = compare(source, target);
    if (pair.similarity >= SAME_NAME_SIMILARITY) take(pair);
    yield;
  }

  if (sources.size * targets.size <= MOST_PAIRS) {
    const pairs: Pair[] = [];
    for (const target of targets) {
      for (const source of sources) {
        const pair = compare(source, target);
        if (pair.similarity >= LEAST_SIMILARITY) pairs.push(pair);
        yield;
      }
    }
    pairs.sort((a, b) => b.similarity - a.similarity);
    for (const pair of pairs) take(pair);
  }

  if (renames.size === 0) return changes;
  const moved = new Set([...renames.values()].map(({ source }) => source));
  return changes.flatMap((change): FileChange[] => {
    if (moved.has(change)) return [];
    const rename = renames.get(change);
    if (!rename) return [change];
    const { path, mode, baseHash } = rename.source;
    const similarity = Math.floor(rename.similarity * 100);
    return [{ ...change, status: "renamed", basePath: path, baseMode: mode, baseHash, similarity }];
  });
}

/** How many bytes of a text stand in each of its lines; long lines count in pieces. */
interface Fingerprint {
  size: number;
  bytesByLine: Map<number, number>;
}

const LONGEST_PIECE = 64;

function fingerprint(content: Uint8Array): Fingerprint {
  const bytesByLine = new Map<number, number>();
  let hash = 0;
  let length = 0;
  const endPiece = () => {
    if (length > 0) bytesByLine.set(hash, (bytesByLine.get(hash) ?? 0) + length);
    hash = 0;
    length = 0;
  };
  for (const byte of content) {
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
