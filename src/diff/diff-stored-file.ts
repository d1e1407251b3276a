/*
 * Tells what happened to one file from its two stored versions. A caller first fetches the
 * contents that idsToRead names, then runs diffStoredFile with them. Both apply the same tests for
 * equal ids and binary names, so what one leaves unread the other never compares as text.
 */
import { looksBinary } from "@/lib/file-kind";
import { type ChangedFile, type FileDiff, isRegularFile, isSubmodule, type StoredFile } from "./file-diff";
import { makeHunks } from "./text/make-hunks";

const BINARY_EXTENSIONS = new Set(
  (
    "png jpg jpeg gif webp ico bmp tiff avif svg pdf zip gz tar bz2 xz 7z rar wasm exe dll so dylib ttf otf woff " +
    "woff2 eot mp3 mp4 wav ogg flac webm mov avi db sqlite sqlite3"
  ).split(" "),
);

/** Links and submodules are texts, whatever they are called. */
const isBinaryByName = (file: StoredFile) =>
  isRegularFile(file) && BINARY_EXTENSIONS.has(file.path.slice(file.path.lastIndexOf(".") + 1).toLowerCase());

type Change = ChangedFile<StoredFile>;
/** What was read, by id. */
export type Contents = ReadonlyMap<string, Uint8Array>;

const versionsOf = ({ before, after }: Change) => [before, after].filter((version) => version !== null);

/** The contents that are compared line by line. */
export function idsToRead(change: Change): string[] {
  const versions = versionsOf(change);
  // One side with a binary name is enough to skip both, since no lines will be compared.
  if (change.before?.hash === change.after?.hash || versions.some(isBinaryByName)) return [];
  return versions.filter((version) => !isSubmodule(version)).map(({ hash }) => hash);
}

const NOTHING = new Uint8Array();

function textOf(version: StoredFile | null, contents: Contents): Uint8Array {
  if (!version) return NOTHING;
  if (isSubmodule(version)) return new TextEncoder().encode(`Subproject commit ${version.hash}\n`);
  // An unread content passes for an empty file, so callers must check beforehand that all ids were
  // read.
  return contents.get(version.hash) ?? NOTHING;
}

/** What happened to a file of which both versions were read. */
export function* diffStoredFile(change: Change, contents: Contents): Generator<void, FileDiff> {
  const { before, after } = change;
  if (before?.hash === after?.hash) return { ...change, kind: "same-content" };
  const [oldText, newText] = [textOf(before, contents), textOf(after, contents)];
  // The names must be checked here too: such contents weren't asked for, and would look like empty
  // texts.
  if (versionsOf(change).some(isBinaryByName) || looksBinary(oldText) || looksBinary(newText)) {
    return { ...change, kind: "binary" };
  }
  // The newer side decides: a submodule replaced by a file is a "text".
  const kind = isSubmodule(after ?? before) ? "submodule" : "text";
  return { ...change, kind, ...(yield* makeHunks(oldText, newText)) };
}
