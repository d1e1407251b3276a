/*
 * Turns the files that differ between two trees into one patch text in git's format.
 * buildUnifiedDiff fetches the blobs that textIds asks for, then runs the generator writeDiff,
 * which pairs renames first and then joins headerLines and body for each change. The generators
 * yield between pieces of work, so that workInSlices can pause them. Finished results go into a
 * map shared by all calls, but only when a key is given and the pool's cache is persistent.
 */
import { ZERO_OBJECT_ID } from "@/git/objects/git-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { workInSlices } from "@/lib/hand-back-thread";
import { type FileChange, findRenames } from "./find-renames";
import { makeHunks } from "./text/make-unified-diff";
import { quotePath } from "./text/quoted-path";
import { NO_FILE } from "./text/unified-diff-parser";
import type { TreeFileChange } from "./tree-diff";

export interface UnifiedDiff {
  /** As git writes it. */
  text: string;
  /** What the text tells, in its order. */
  changes: readonly FileChange[];
}

const BINARY_EXTENSIONS = new Set(
  (
    "png jpg jpeg gif webp ico bmp tiff avif svg pdf zip gz tar bz2 xz 7z rar wasm exe dll so dylib ttf otf woff " +
    "woff2 eot mp3 mp4 wav ogg flac webm mov avi db sqlite sqlite3"
  ).split(" "),
);
/** A zero byte among the first of this many makes a file binary. */
const EXAMINED_BYTES = 8192;

/**
 * Without a dot, lastIndexOf gives -1 and the whole path is looked up: "zip" counts as binary,
 * "src/zip" doesn't.
 */
function isBinaryName(path: string): boolean {
  return BINARY_EXTENSIONS.has(path.slice(path.lastIndexOf(".") + 1).toLowerCase());
}

const hasZeroByte = (content: Uint8Array) => content.subarray(0, EXAMINED_BYTES).includes(0);
const isSubmodule = (mode: string | undefined) => mode === "160000";

/**
 * Fatal makes invalid UTF-8 throw, which decodeText relies on; ignoreBOM keeps a leading byte
 * order mark in the text, so that gaining or losing one still shows as a change.
 */
const strictDecoder = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });
/** Gives each byte a character of its own, so that no difference is lost. */
const anyDecoder = new TextDecoder("windows-1252");

function decodeText(content: Uint8Array): string {
  try {
    return strictDecoder.decode(content);
  } catch {
    return anyDecoder.decode(content);
  }
}

/** For the life of the page, by the ids of what was compared. What an account read in private is not kept. */
const finished = new Map<string, UnifiedDiff>();

const NOTHING: UnifiedDiff = { text: "", changes: [] };

/**
 * Reads the changed files and tells their differences, as `git diff` does. The key must name both sides for good.
 * What was aborted gives no changes.
 */
export async function buildUnifiedDiff(
  changes: readonly TreeFileChange[],
  pool: GitServerPool,
  signal: AbortSignal,
  fallbackUrls?: readonly string[],
  cacheKey?: string,
): Promise<UnifiedDiff> {
  const known = cacheKey === undefined ? undefined : finished.get(cacheKey);
  if (known || changes.length === 0) return known ?? NOTHING;

  // The set asks only once for a content that several files share.
  const ids = [...new Set(changes.flatMap(textIds))];
  const contents = await pool.getBlobs(ids, signal, fallbackUrls);
  if (signal.aborted) return NOTHING;
  const unread = changes.filter((change) => textIds(change).some((id) => !contents.has(id))).length;
  // For body, a missing content would look like an empty text and the file as emptied or new, so a
  // single gap fails the whole diff.
  if (unread > 0) {
    throw new Error(
      `The git servers did not give the content of ${unread} of ${changes.length} changed files.`,
    );
  }

  const diff = await workInSlices(writeDiff(changes, contents, signal));
  // An aborted writeDiff returns NOTHING, which must not be kept under the key as if it were the
  // real diff.
  if (signal.aborted) return NOTHING;
  if (cacheKey !== undefined && pool.cache.persistent) finished.set(cacheKey, diff);
  return diff;
}

/** The contents that are compared line by line. */
function textIds({ path, mode, baseMode, tipHash, baseHash }: TreeFileChange): string[] {
  if (isBinaryName(path)) return [];
  // A submodule's id names a commit of another repository, so there is no blob to ask for.
  const ids = [isSubmodule(mode) ? undefined : tipHash, isSubmodule(baseMode) ? undefined : baseHash];
  return ids.filter((id) => id !== undefined);
}

function* writeDiff(
  treeChanges: readonly TreeFileChange[],
  contents: ReadonlyMap<string, Uint8Array>,
  signal: AbortSignal,
): Generator<void, UnifiedDiff> {
  const changes = yield* findRenames(treeChanges, contents);
  const pieces: string[] = [];
  for (const change of changes) {
    if (signal.aborted) return NOTHING;
    pieces.push(...headerLines(change).map((line) => `${line}\n`));
    pieces.push(yield* body(change, contents));
    yield;
  }
  return { text: pieces.join(""), changes };
}

function headerLines(change: FileChange): string[] {
  const { path, basePath = path, status, mode, baseMode = mode, similarity } = change;
  // The side that an added or deleted file lacks gets the zero id, as in git's own index line.
  const { tipHash = ZERO_OBJECT_ID, baseHash = ZERO_OBJECT_ID } = change;
  const lines = [`diff --git ${quotePath(`a/${basePath}`)} ${quotePath(`b/${path}`)}`];
  if (status === "added") lines.push(`new file mode ${mode}`);
  else if (status === "deleted") lines.push(`deleted file mode ${mode}`);
  else if (mode !== baseMode) lines.push(`old mode ${baseMode}`, `new mode ${mode}`);
  if (status === "renamed") {
    lines.push(
      `similarity index ${similarity}%`,
      `rename from ${quotePath(basePath)}`,
      `rename to ${quotePath(path)}`,
    );
  }
  if (tipHash !== baseHash) {
    // For an added file baseMode falls back to mode and would seem equal; the check of the status
    // keeps the mode from being told twice, since the "new file mode" line has it.
    const sameMode = (status === "modified" || status === "renamed") && mode === baseMode;
    lines.push(`index ${baseHash}..${tipHash}${sameMode ? ` ${mode}` : ""}`);
  }
  return lines;
}

function* body(
  { path, basePath = path, status, mode, baseMode, tipHash, baseHash }: FileChange,
  contents: ReadonlyMap<string, Uint8Array>,
): Generator<void, string> {
  // Equal ids mean that only the path or the mode differs, which the header lines already tell.
  if (tipHash === baseHash) return "";
  const from = status === "added" ? NO_FILE : quotePath(`a/${basePath}`);
  const to = status === "deleted" ? NO_FILE : quotePath(`b/${path}`);
  const oldContent = baseHash === undefined ? undefined : contents.get(baseHash);
  const newContent = tipHash === undefined ? undefined : contents.get(tipHash);
  const binary =
    isBinaryName(path) || [oldContent, newContent].some((content) => content && hasZeroByte(content));
  if (binary) return `Binary files ${from} and ${to} differ\n`;

  // A submodule is compared as the one line that git makes up for it; a side without a file is the
  // empty text.
  const textOf = (fileMode: string | undefined, hash: string | undefined, content: Uint8Array | undefined) =>
    isSubmodule(fileMode) ? `Subproject commit ${hash}\n` : content ? decodeText(content) : "";
  const hunks = yield* makeHunks(textOf(baseMode, baseHash, oldContent), textOf(mode, tipHash, newContent));
  // A tab tells other programs where a name with blanks ends.
  const label = (name: string) => (name.includes(" ") ? `${name}\t` : name);
  // An empty result, as for a new file without content, must not leave a lone pair of --- and +++
  // lines.
  return hunks && `--- ${label(from)}\n+++ ${label(to)}\n${hunks}`;
}
