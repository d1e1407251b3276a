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
    file = { before: { path }, after: { path }, binary: false, hunks: [], additions: 0, deletions: 0 };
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
      current.before = sideOf(line, "a/", current.before);
      if (reader.read()) current.after = sideOf(reader.line.replace(/\r$/, ""), "b/", current.after);
      namesToCome = false;
    } else if (file && HUNK_HEADER.test(line)) {
      readHunk(reader, line, file);
    } else if (file && file.hunks.length === 0) {
      readGitHeader(line, file);
    }
  }
  return files.flatMap(finish);
}

function finish({ before, after, binary, ...text }: Draft): FileDiff[] {
  const file = after ? { before, after } : before && { before, after };
  if (!file) return []; // it names no file
  if (binary) return [{ ...file, kind: "binary" }];
  if (before && after && text.hunks.length === 0) return [{ ...file, kind: "same-content" }];
  return [{ ...file, kind: isSubmodule(after ?? before) ? "submodule" : "text", ...text }];
}

function sideOf(line: string, prefix: "a/" | "b/", known: FileVersion | null): FileVersion | null {
  const path = readPath(line.slice("--- ".length));
  if (path === NO_FILE) return null;
  return { ...known, path: path.startsWith(prefix) ? path.slice(prefix.length) : path };
}

/** Only files whose two names are the same are known by this line alone: it doesn't tell where one name ends. */
function sharedName(names: string): string {
  const path = names.startsWith('"') ? readPath(names) : names.slice(0, (names.length - 1) / 2);
  return path.startsWith("a/") ? path.slice("a/".length) : path;
}

function readGitHeader(line: string, file: Draft): void {
  if (line.startsWith("Binary files ") || line === "GIT binary patch") file.binary = true;
  if (line.startsWith("new file mode ")) file.before = null;
  if (line.startsWith("deleted file mode ")) file.after = null;
  const { before, after } = file;
  const oldMode = /^(?:old mode|deleted file mode|index \S+) (\d+)$/.exec(line)?.[1];
  const newMode = /^(?:new mode|new file mode|index \S+) (\d+)$/.exec(line)?.[1];
  const from = /^(?:rename|copy) from (.+)$/.exec(line)?.[1];
  const to = /^(?:rename|copy) to (.+)$/.exec(line)?.[1];
  if (before && oldMode) before.mode = oldMode;
  if (after && newMode) after.mode = newMode;
  if (before && from) before.path = readPath(from);
  if (after && to) after.path = readPath(to);
}

/** The counts of the header tell where a hunk ends: a removed line may look like the header of the next file. */
function readHunk(reader: LineReader, header: string, file: Draft): void {
  const [, oldStart, oldCount = "1", newStart, newCount = "1"] = HUNK_HEADER.exec(header) ?? [];
  const changes: DiffLineChange[] = [];
  let oldLine = Number(oldStart);
  let newLine = Number(newStart);
  file.hunks.push({ content: header, oldStart: oldLine, newStart: newLine, changes });
  const oldEnd = oldLine + Number(oldCount);
  const newEnd = newLine + Number(newCount);
  while (
    (oldLine < oldEnd || newLine < newEnd || reader.startsWith("\\")) &&
    !reader.startsWith("diff --git ")
  ) {
    if (!reader.read()) return;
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
}
