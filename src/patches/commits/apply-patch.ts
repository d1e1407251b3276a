import { type FileDiff, type FileVersion, filePath } from "@/diff/file-diff";
import type { PathConflict } from "@/diff/merging/working-tree";
import { applyFilePatch, type PatchFit } from "@/diff/text/apply-file-patch";
import { gitObjectId, type PackableObject } from "@/git/objects/git-objects";
import { type FullTree, findTreeEntryByPath, SUBMODULE_MODE } from "@/git/objects/tree-objects";

/** A file as a tree lists it, without its name. */
export interface TreeFile {
  mode: string;
  hash: string;
}

/** Gives the file at a path, if there is one. */
type FindFile = (path: string) => TreeFile | undefined;

export function filesOfTree(tree: FullTree): FindFile {
  return (path) => {
    const entry = findTreeEntryByPath(tree, path.split("/"));
    if (!entry || entry === "not-read" || entry.isDir) return undefined;
    return { mode: entry.mode, hash: entry.hash };
  };
}

/** Why a patch doesn't fit a file. */
type FileProblem =
  /** The tree has no such file. */
  | "missing"
  /** No server gave its content. */
  | "unread"
  /** Its text isn't what the patch changes. */
  | "different"
  /** Another file stands where the patch puts one. */
  | "occupied"
  /** What it adds was no UTF-8, as which patches travel. */
  | "damaged"
  | "binary";

export interface PatchConflict extends PathConflict {
  problem: FileProblem;
}

const REASONS: Record<FileProblem, string> = {
  missing: "File does not exist in the target repository",
  unread: "Could not fetch original file content from git server",
  different: "Patch failed to apply cleanly",
  occupied: "Another file exists at this path",
  damaged: "Some letters were lost when the patch was published",
  binary: "Binary change: merge locally",
};

interface PatchedFiles {
  changes: Map<string, TreeFile | null>;
  blobs: PackableObject[];
  /** The files that the patch doesn't fit; they are not among the changes. */
  conflicts: PatchConflict[];
}

const NOTHING = new Uint8Array();
const textEncoder = new TextEncoder();

/** The mode that git stores for one that a patch names; undefined when no file can have it. */
function storedMode(mode: string): string | undefined {
  if (mode === "120000" || mode === SUBMODULE_MODE) return mode;
  if (!/^100[0-7]{3}$/.test(mode)) return undefined;
  return Number.parseInt(mode, 8) & 0o100 ? "100755" : "100644";
}

/** Whether it is a file, a symbolic link or a submodule, which no patch turns into one another. */
const typeOf = (mode: string) => mode.slice(0, 3);

const isMoved = ({ before, after }: FileDiff) =>
  before !== null && after !== null && before.path !== after.path;

/** The path at which the file no longer stands afterwards. */
function leftPath(file: FileDiff): string | undefined {
  return !file.copied && (!file.after || isMoved(file)) ? file.before?.path : undefined;
}

/** They may be the author's own: then the file is the one that the patch names. */
const addsUnknownLetters = (file: FileDiff) =>
  "hunks" in file &&
  file.hunks.some(({ changes }) =>
    changes.some(({ type, text }) => type === "add" && text.includes("\ufffd")),
  );

/** What git shows of a submodule in place of a content. */
const submoduleText = (commitId: string) => textEncoder.encode(`Subproject commit ${commitId}\n`);

const submoduleCommit = (text: Uint8Array) =>
  /^Subproject commit ([0-9a-f]{40})\n$/.exec(new TextDecoder().decode(text))?.[1];

/**
 * Applies one patch to the files that `stored` finds. `contents` holds what is known of them, by id; new contents are
 * added, so that the next patch finds them.
 */
export function* applyPatch(
  stored: FindFile,
  files: readonly FileDiff[],
  contents: Map<string, Uint8Array>,
  fit: PatchFit,
): Generator<void, PatchedFiles> {
  const removed = new Set<string>();
  const written = new Map<string, TreeFile>();
  /** Those that were written where they stood, or are new. */
  const changedInPlace = new Set<string>();
  const blobs: PackableObject[] = [];
  const conflicts: PatchConflict[] = [];
  /** Paths that the patch leaves, and where it may put another file: two files may change places. */
  const leaving = new Set(files.flatMap((file) => leftPath(file) ?? []));

  function* patchText(old: TreeFile | null, file: FileDiff): Generator<void, Uint8Array | FileProblem> {
    if (file.kind === "binary") return "binary";
    const text = !old
      ? NOTHING
      : old.mode === SUBMODULE_MODE
        ? submoduleText(old.hash)
        : contents.get(old.hash);
    if (!text) return "unread";
    return (yield* applyFilePatch(text, "hunks" in file ? file.hunks : [], fit)) ?? "different";
  }

  function* store(text: Uint8Array, mode: string): Generator<void, TreeFile | FileProblem> {
    if (mode === SUBMODULE_MODE) {
      const hash = submoduleCommit(text);
      return hash ? { mode, hash } : "different";
    }
    const hash = yield* gitObjectId("blob", text);
    blobs.push({ type: "blob", data: text, hash });
    contents.set(hash, text);
    return { mode, hash };
  }

  function* change(
    old: TreeFile | null,
    after: FileVersion,
    file: FileDiff,
  ): Generator<void, TreeFile | FileProblem> {
    // Patches name the mode also where they don't change it, and it may have changed since.
    const isModeChanged = after.mode !== undefined && after.mode !== file.before?.mode;
    const mode = old && !isModeChanged ? old.mode : storedMode(after.mode ?? "100644");
    if (!mode || (old && typeOf(mode) !== typeOf(old.mode))) return "different";
    if (old && file.kind === "same-content") return { mode, hash: old.hash };
    const text = yield* patchText(old, file);
    if (typeof text === "string") return text;
    const stored = yield* store(text, mode);
    if (typeof stored === "string" || !addsUnknownLetters(file)) return stored;
    return after.hash !== undefined && stored.hash.startsWith(after.hash) ? stored : "damaged";
  }

  function* patchFile(file: FileDiff): Generator<void, FileProblem | undefined> {
    const { before, after } = file;
    // A file that was moved or copied is taken as it was before the patch, any other as the patch left it so far.
    const old = before && ((!isMoved(file) && written.get(before.path)) || stored(before.path));
    if (old === undefined) return "missing";
    if (old && before?.mode && typeOf(before.mode) !== typeOf(old.mode)) return "different";
    const left = leftPath(file);
    // Only several commits in one text change a file first and then take it away: in which order is anyone's guess.
    if (left !== undefined && (after ? changedInPlace : written).has(left)) return "different";
    if (!after) {
      const rest = yield* patchText(old, file);
      if (typeof rest === "string") return rest;
      if (rest.length > 0) return "different";
    } else {
      const result = yield* change(old, after, file);
      if (typeof result === "string") return result;
      if (!before || isMoved(file)) {
        const occupant =
          written.get(after.path) ?? (leaving.has(after.path) ? undefined : stored(after.path));
        if (occupant && occupant.hash !== result.hash) return "occupied";
      }
      written.set(after.path, result);
      if (!isMoved(file)) changedInPlace.add(after.path);
    }
    if (left !== undefined) removed.add(left);
    return undefined;
  }

  for (const file of files) {
    const problem = yield* patchFile(file);
    const isAboutSource = problem === "missing" || problem === "unread";
    const path = isAboutSource && file.before ? file.before.path : filePath(file);
    if (problem) conflicts.push({ path, problem, reason: REASONS[problem] });
  }
  const changes = new Map<string, TreeFile | null>([...removed].map((path) => [path, null]));
  for (const [path, file] of written) changes.set(path, file);
  return { changes, blobs, conflicts };
}
