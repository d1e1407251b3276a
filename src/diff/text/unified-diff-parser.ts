import { readPath } from "./quoted-path";

export const NO_FILE = "/dev/null";

/** One line of a hunk. `content` begins with the line's sign; `ln` counts in the text that has the line. */
export type DiffLineChange = (
  | { type: "add" | "del"; ln: number }
  | { type: "normal" /** In the old text. */; ln1: number /** In the new text. */; ln2: number }
) & {
  content: string;
  /** The text ends here without a line feed. */
  noNewline?: true;
};

export interface DiffHunk {
  /** The header line, with what follows its ranges. */
  content: string;
  oldStart: number;
  newStart: number;
  changes: DiffLineChange[];
}

/** What a diff says about one file. */
export interface ParsedFileDiff {
  /** "/dev/null" for a new file. */
  from: string;
  /** "/dev/null" for a deleted file. */
  to: string;
  new: boolean;
  deleted: boolean;
  binary: boolean;
  /** Octal texts, when the diff tells them. */
  oldMode?: string;
  newMode?: string;
  /** The ids of the old and the new content, joined by "..", as written. */
  index?: string;
  additions: number;
  deletions: number;
  chunks: DiffHunk[];
}

/** The path that the file is known by: the new one, and that of a deleted file. */
export function diffFilePath({ from, to }: Pick<ParsedFileDiff, "from" | "to">): string {
  return [to, from].find((path) => path !== "" && path !== NO_FILE) ?? "unknown";
}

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

/** Reads the files of a diff made by git, or by another tool that writes the same kind of hunks. */
export function parseUnifiedDiff(text: string): ParsedFileDiff[] {
  const files: ParsedFileDiff[] = [];
  const reader = new LineReader(text);
  let file: ParsedFileDiff | undefined;
  const begin = (from: string, to: string) => {
    file = { from, to, new: false, deleted: false, binary: false, additions: 0, deletions: 0, chunks: [] };
    files.push(file);
    return file;
  };
  /** Whether the names came from a line that only git writes, so that the next `---` belongs to the same file. */
  let namesToCome = false;

  while (reader.read()) {
    // Mail programs may have ended the lines in their own way.
    const line = reader.line.endsWith("\r") ? reader.line.slice(0, -1) : reader.line;
    if (line.startsWith("diff --git ")) {
      const name = sharedName(line.slice("diff --git ".length));
      begin(name, name);
      namesToCome = true;
    } else if (line.startsWith("--- ") && reader.startsWith("+++ ")) {
      const current = file && namesToCome ? file : begin("", "");
      current.from = sidePath(line, "a/");
      if (reader.read()) current.to = sidePath(reader.line.replace(/\r$/, ""), "b/");
      current.new ||= current.from === NO_FILE;
      current.deleted ||= current.to === NO_FILE;
      namesToCome = false;
    } else if (file && HUNK_HEADER.test(line)) {
      readHunk(reader, line, file);
    } else if (file && file.chunks.length === 0) {
      readGitHeader(line, file);
    }
  }
  return files;
}

function sidePath(line: string, prefix: "a/" | "b/"): string {
  const { path } = readPath(line.slice("--- ".length));
  return path.startsWith(prefix) ? path.slice(prefix.length) : path;
}

/** Only files whose two names are the same are known by this line alone: it doesn't tell where one name ends. */
function sharedName(names: string): string {
  const { path } = names.startsWith('"') ? readPath(names) : { path: names.slice(0, (names.length - 1) / 2) };
  return path.startsWith("a/") ? path.slice("a/".length) : path;
}

function readGitHeader(line: string, file: ParsedFileDiff): void {
  const value = (start: string) => (line.startsWith(start) ? line.slice(start.length) : undefined);
  const newFileMode = value("new file mode ");
  const deletedFileMode = value("deleted file mode ");
  const from = value("rename from ") ?? value("copy from ");
  const to = value("rename to ") ?? value("copy to ");
  if (newFileMode !== undefined) {
    file.new = true;
    file.newMode = newFileMode;
    file.from = NO_FILE;
  } else if (deletedFileMode !== undefined) {
    file.deleted = true;
    file.oldMode = deletedFileMode;
    file.to = NO_FILE;
  } else if (from !== undefined) file.from = readPath(from).path;
  else if (to !== undefined) file.to = readPath(to).path;
  else if (line.startsWith("Binary files ") || line === "GIT binary patch") file.binary = true;
  else {
    file.oldMode = value("old mode ") ?? file.oldMode;
    file.newMode = value("new mode ") ?? file.newMode;
    file.index = value("index ")?.split(" ")[0] ?? file.index;
  }
}

/** The counts of the header tell where a hunk ends: a removed line may look like the header of the next file. */
function readHunk(reader: LineReader, header: string, file: ParsedFileDiff): void {
  const [, oldStart, oldCount = "1", newStart, newCount = "1"] = HUNK_HEADER.exec(header) ?? [];
  const hunk: DiffHunk = {
    content: header,
    oldStart: Number(oldStart),
    newStart: Number(newStart),
    changes: [],
  };
  file.chunks.push(hunk);
  let oldLine = hunk.oldStart;
  let newLine = hunk.newStart;
  const oldEnd = oldLine + Number(oldCount);
  const newEnd = newLine + Number(newCount);
  while (
    (oldLine < oldEnd || newLine < newEnd || reader.startsWith("\\")) &&
    !reader.startsWith("diff --git ")
  ) {
    if (!reader.read()) return;
    const { line } = reader;
    if (line.startsWith("+")) {
      hunk.changes.push({ type: "add", ln: newLine++, content: line });
      file.additions++;
    } else if (line.startsWith("-")) {
      hunk.changes.push({ type: "del", ln: oldLine++, content: line });
      file.deletions++;
    } else if (line.startsWith("\\")) {
      const last = hunk.changes.at(-1);
      if (last) last.noNewline = true;
    } else {
      // Mail programs drop the blank of an empty line.
      hunk.changes.push({
        type: "normal",
        ln1: oldLine++,
        ln2: newLine++,
        content: line.startsWith(" ") ? line : ` ${line}`,
      });
    }
  }
}
