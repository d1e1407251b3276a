import { readPath } from "@/diff/text/quoted-path";
import { type FullTree, findTreeEntryByPath } from "@/git/objects/tree-objects";
import type { FileContents } from "./file-contents";
import { directoriesAbove } from "./side-changes";

// Which files must not be merged line by line, such as lock files: repositories say so in files named .gitattributes.

/** What a line says of merging the files that it is about. */
interface MergeRule {
  pattern: RegExp;
  isWhole: boolean;
}

function readPattern(text: string): RegExp | undefined {
  if (text.endsWith("/") || text.startsWith("!")) return undefined; // not about any file
  const parts = text.replace(/^\//, "").matchAll(/\*\*\/|\/\*\*$|\*+|\?|\[[!^]?\]?[^\]]*\]|\\?./gs);
  const source = Array.from(parts, ([part]) => {
    if (part === "**/") return "(?:.*/)?";
    if (part === "/**") return "/.*";
    if (part.startsWith("*")) return "[^/]*";
    if (part === "?") return "[^/]";
    if (part.length > 1 && part.startsWith("["))
      return `(?!/)${part.replace(/^\[!/, "[^").replace(/(?<=.)\[/g, "\\[")}`;
    return part.replace(/^\\(?=.)/, "").replace(/[\\^$.*+?()[\]{}|/]/, "\\$&");
  });
  try {
    return new RegExp(`${text.includes("/") ? "^" : "(?:^|/)"}${source.join("")}$`, "s");
  } catch {
    return undefined;
  }
}

/** Undefined when the attributes say nothing of merging. The last one counts. */
function readAttributes(attributes: readonly string[]): boolean | undefined {
  const last = attributes.findLast((attribute) => /^[-!]?merge(=|$)|^binary$/.test(attribute));
  return last === undefined ? undefined : ["binary", "-merge", "merge=binary"].includes(last);
}

function readRules(text: string): MergeRule[] {
  return text.split("\n").flatMap((row) => {
    const line = row.trim();
    if (line === "" || line.startsWith("#") || line.startsWith("[attr]")) return [];
    const [written = ""] = /^"(?:[^"\\]|\\.)*"|^\S+/.exec(line) ?? [];
    const pattern = readPattern(readPath(written));
    const isWhole = readAttributes(line.slice(written.length).trim().split(/\s+/));
    return pattern && isWhole !== undefined ? [{ pattern, isWhole }] : [];
  });
}

/** Of these files, those that are merged as a whole or not at all. */
export async function findWholeFiles(
  tree: FullTree,
  paths: readonly string[],
  contents: FileContents,
): Promise<ReadonlySet<string>> {
  const directories = new Set(["", ...paths.flatMap(directoriesAbove)]);
  const files = [...directories].flatMap((directory) => {
    const path = `${directory ? `${directory}/` : ""}.gitattributes`;
    const entry = findTreeEntryByPath(tree, path.split("/"));
    return !entry || entry === "not-read" || entry.isDir
      ? []
      : [{ path, mode: entry.mode, hash: entry.hash, directory }];
  });
  if (files.length === 0) return new Set();
  const read = await contents.read(files);
  const rules = new Map(
    files.map(({ directory, hash }) => [directory, readRules(new TextDecoder().decode(read.get(hash)))]),
  );
  const isWhole = (path: string) => {
    // What stands nearer to a file overrules the rest.
    for (const directory of [...directoriesAbove(path), ""]) {
      const below = directory ? path.slice(directory.length + 1) : path;
      const rule = rules.get(directory)?.findLast(({ pattern }) => pattern.test(below));
      if (rule) return rule.isWhole;
    }
    return false;
  };
  return new Set(paths.filter(isWhole));
}
