/** A file on one side of a change. */
export interface FileVersion {
  path: string;
  /** Octal text such as "100755"; not every patch tells it. */
  mode?: string;
  /** The id of its content, of which patches tell the beginning. */
  hash?: string;
}

/** A file as a tree lists it. */
export interface StoredFile extends FileVersion {
  mode: string;
  /** The id of its content; a submodule's is a commit of another repository. */
  hash: string;
}

/** A file that differs between two commits, or that a patch changes. One that was moved has two paths. */
export type ChangedFile<Version extends FileVersion = FileVersion> =
  { before: Version; after: Version } | { before: null; after: Version } | { before: Version; after: null };

/** One line of a hunk; `ln` counts in the text that has the line. */
export type DiffLineChange = (
  | { type: "add" | "del"; ln: number }
  | { type: "normal" /** In the old text. */; ln1: number /** In the new text. */; ln2: number }
) & {
  text: string;
  /** The whole text ends here without a line feed. */
  noNewline?: true;
  /** Its bytes are no UTF-8, so that it may look like a line that has others. */
  notUtf8?: true;
};

export interface DiffHunk {
  /** The header line, with what follows its ranges. */
  content: string;
  oldStart: number;
  newStart: number;
  changes: readonly DiffLineChange[];
  /** The patch lacks some of its lines. */
  isCutShort?: true;
}

/** What differs between two texts, and how many lines came and went. */
export interface TextDifference {
  hunks: readonly DiffHunk[];
  additions: number;
  deletions: number;
}

/** What happened to one file. */
export type FileDiff = ChangedFile & { /** The old path keeps its file. */ copied?: true } & (
    | ({ kind: "text" } & TextDifference)
    /** The text names a commit of another repository. */
    | ({ kind: "submodule" } & TextDifference)
    | { kind: "binary" }
    /** Only its path or its mode changed. */
    | { kind: "same-content" }
  );

/** The path that the file is known by: the new one, or that of a deleted file. */
export function filePath(file: ChangedFile): string {
  return file.after ? file.after.path : file.before.path;
}

/** The same, and the path that it had before it was moved. */
export function knownPaths(file: ChangedFile & { copied?: true }): readonly string[] {
  const path = filePath(file);
  return file.before && file.before.path !== path && !file.copied ? [path, file.before.path] : [path];
}

/** What the diffs of some files take to be kept: about as much as their changed lines. */
export function countChangedLines(files: readonly FileDiff[]): number {
  return files.reduce((lines, file) => lines + ("hunks" in file ? file.additions + file.deletions : 1), 1);
}

export const isSubmodule = (version: FileVersion | null) => version?.mode === "160000";

/** Neither a link nor a submodule. */
export const isRegularFile = ({ mode }: StoredFile) => mode.startsWith("100");
