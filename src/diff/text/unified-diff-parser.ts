import {
  type DiffHunk,
  type DiffLineChange,
  type FileDiff,
  type FileVersion,
  isSubmodule,
} from "../file-diff";
import { readPath } from "./quoted-path";

const NO_FILE = "/dev/null";

const HUNK_HEADER = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;

const MOST_TRIMMED_LINES = 3;

/** Reads the lines of a text one by one, without ever holding them all. */
class LineReader {
  private next = 0;
  line = "";

  constructor(private readonly text: string) {}

  read(): boolean {
    if (this.next >= this.text.length) return false;
    const lineFeed = this.text.indexOf("\n", this.next);
    const end = lineFeed < 0 ? this.text.length : lineFeed;
    this.line = this.text.slice(this.next, end);
    this.next = end + 1;
    return true;
  }

  startsWith(start: string): boolean {
    return this.text.startsWith(start, this.next);
  }
}

/** A file as far as its part of the diff was read. */
interface Draft {
  before: FileVersion | null;
  after: FileVersion | null;
  /** Whether the old path keeps its file. */
  copied: boolean;
  binary: boolean;
  hunks: DiffHunk[];
  additions: number;
  deletions: number;
}

/** Reads the files of a diff made by git, or by another tool that writes the same kind of hunks. */
export function parseUnifiedDiff(text: string): FileDiff[] {
  const files: Draft[] = [];
  const reader = new LineReader(text);
  let file: Draft | undefined;
  const begin = (path: string) => {
    const text = { hunks: [], additions: 0, deletions: 0 };
    file = { before: { path }, after: { path }, copied: false, binary: false, ...text };
    files.push(file);
    return file;
  };
  /** Whether the names came from a line that only git writes, so that the next `---` belongs to the same file. */
  let namesToCome = false;

  while (reader.read()) {
    // Mail programs may have ended the lines in their own way.
    const line = reader.line.endsWith("\r") ? reader.line.slice(0, -1) : reader.line;
    if (line.startsWith("diff --git ")) {
      begin(sharedName(line.slice("diff --git ".length)));
      namesToCome = true;
    } else if (line.startsWith("--- ") && reader.startsWith("+++ ")) {
      const current = file && namesToCome ? file : begin("");
      const { before, after } = current;
      reader.read();
      // Where a file was moved to has been told already, to the letter.
      if (!before || !after || before.path === after.path) {
        current.before = sideOf(line, "a/", before);
        current.after = sideOf(reader.line.replace(/\r$/, ""), "b/", after);
      }
      namesToCome = false;
    } else if (file && HUNK_HEADER.test(line)) {
      readHunk(reader, line, file);
    } else if (file && file.hunks.length === 0) {
      readGitHeader(line, file);
    }
  }
  return files.flatMap(finish);
}

function finish({ before, after, copied, binary, ...text }: Draft): FileDiff[] {
  const versions = after ? { before, after } : before && { before, after };
  if (!versions) return []; // it names no file
  const file = copied ? { ...versions, copied } : versions;
  if (binary) return [{ ...file, kind: "binary" }];
  if (before && after && text.hunks.length === 0) return [{ ...file, kind: "same-content" }];
  return [{ ...file, kind: isSubmodule(after ?? before) ? "submodule" : "text", ...text }];
}

function sideOf(line: string, prefix: "a/" | "b/", known: FileVersion | null): FileVersion | null {
  const path = readPath(line.slice("--- ".length));
  if (path === NO_FILE) return null;
  // Git's own lines tell whether there are prefixes: a file "a/x" may be written without.
  if (known?.path && (path === known.path || withoutPrefix(path) === known.path)) return known;
  return { ...known, path: path.startsWith(prefix) ? path.slice(prefix.length) : path };
}

const withoutPrefix = (name: string) => name.slice(name.indexOf("/") + 1);

/**
 * The name that both files have, without the prefixes that most diffs put before them. Empty when the names differ: the
 * line doesn't tell where one of them ends, and others will tell them.
 */
function sharedName(names: string): string {
  const middle = (names.length - 1) / 2;
  const before = readPath(names.slice(0, middle));
  const after = readPath(names.slice(middle + 1));
  if (before === after) return after;
  return withoutPrefix(before) === withoutPrefix(after) ? withoutPrefix(after) : "";
}

function readGitHeader(line: string, file: Draft): void {
  if (line.startsWith("Binary files ") || line === "GIT binary patch") file.binary = true;
  if (line.startsWith("new file mode ")) file.before = null;
  if (line.startsWith("deleted file mode ")) file.after = null;
  if (line.startsWith("copy from ")) file.copied = true;
  const { before, after } = file;
  const oldMode = /^(?:old mode|deleted file mode|index \S+) (\d+)$/.exec(line)?.[1];
  const newMode = /^(?:new mode|new file mode|index \S+) (\d+)$/.exec(line)?.[1];
  const newHash = /^index [0-9a-f]+\.\.([0-9a-f]+)/.exec(line)?.[1];
  const from = /^(?:rename|copy) from (.+)$/.exec(line)?.[1];
  const to = /^(?:rename|copy) to (.+)$/.exec(line)?.[1];
  if (before && oldMode) before.mode = oldMode;
  if (after && newMode) after.mode = newMode;
  if (after && newHash) after.hash = newHash;
  if (before && from) before.path = readPath(from);
  if (after && to) after.path = readPath(to);
}

/** The counts of the header tell where a hunk ends: a removed line may look like the header of the next file. */
function readHunk(reader: LineReader, header: string, file: Draft): void {
  const [, oldStart, oldCount = "1", newStart, newCount = "1"] = HUNK_HEADER.exec(header) ?? [];
  const changes: DiffLineChange[] = [];
  let oldLine = Number(oldStart);
  let newLine = Number(newStart);
  const hunk: DiffHunk = { content: header, oldStart: oldLine, newStart: newLine, changes };
  file.hunks.push(hunk);
  const oldEnd = oldLine + Number(oldCount);
  const newEnd = newLine + Number(newCount);
  while (
    (oldLine < oldEnd || newLine < newEnd || reader.startsWith("\\")) &&
    !reader.startsWith("diff --git ")
  ) {
    if (!reader.read()) {
      // The end of a patch may have been trimmed on its way, and empty lines with it.
      if (oldEnd - oldLine !== newEnd - newLine || oldEnd - oldLine > MOST_TRIMMED_LINES) break;
      while (oldLine < oldEnd) changes.push({ type: "normal", ln1: oldLine++, ln2: newLine++, text: "" });
      return;
    }
    const text = reader.line.slice(1);
    if (reader.line.startsWith("+")) {
      changes.push({ type: "add", ln: newLine++, text });
      file.additions++;
    } else if (reader.line.startsWith("-")) {
      changes.push({ type: "del", ln: oldLine++, text });
      file.deletions++;
    } else if (reader.line.startsWith("\\")) {
      const last = changes.at(-1);
      if (last) last.noNewline = true;
    } else {
      // Mail programs drop the blank of an empty line.
      const whole = reader.line.startsWith(" ") ? text : reader.line;
      changes.push({ type: "normal", ln1: oldLine++, ln2: newLine++, text: whole });
    }
  }
  if (oldLine !== oldEnd || newLine !== newEnd) hunk.isCutShort = true;
}
