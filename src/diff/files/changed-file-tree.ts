import { type ChangedFile, filePath } from "../file-diff";

export interface ChangedFileNode {
  kind: "file";
  name: string;
  file: ChangedFile;
}

interface ChangedDirectoryNode {
  kind: "dir";
  /** One path segment, or several when the directories between hold nothing else. */
  name: string;
  label: string;
  children: ChangedFileTreeNode[];
}

export type ChangedFileTreeNode = ChangedFileNode | ChangedDirectoryNode;

/** By name; those of directories end with a slash, for a file may have become a directory. */
type Level = Map<string, ChangedFileNode | { kind: "dir"; name: string; level: Level }>;

/** The changed files by directory, in the order in which a diff lists them. */
export function buildChangedFileTree(changes: readonly ChangedFile[]): ChangedFileTreeNode[] {
  const top: Level = new Map();
  for (const file of changes) {
    const directories = filePath(file).split("/");
    const fileName = directories.pop() ?? "";
    let level = top;
    for (const name of directories) {
      const known = level.get(`${name}/`);
      const next: Level = known?.kind === "dir" ? known.level : new Map();
      if (!known) level.set(`${name}/`, { kind: "dir", name, level: next });
      level = next;
    }
    level.set(fileName, { kind: "file", name: fileName, file });
  }
  return nodesOf(top);
}

function nodesOf(level: Level): ChangedFileTreeNode[] {
  return [...level.values()].map((entry) => {
    if (entry.kind === "file") return entry;
    const { name } = entry;
    const children = nodesOf(entry.level);
    const [only] = children;
    if (children.length === 1 && only?.kind === "dir") {
      return { ...only, name: `${name}/${only.name}`, label: `${name}/${only.label}` };
    }
    return { kind: "dir", name, label: name, children };
  });
}
