/** A file as a list of changes names it. */
export interface ChangedFile {
  path: string;
  /** "added", "deleted", or whatever else happened to it. */
  status: string;
}

export interface ChangedFileNode extends ChangedFile {
  kind: "file";
  name: string;
}

export interface ChangedDirectoryNode {
  kind: "dir";
  /** One path segment, or several when the directories between hold nothing else. */
  name: string;
  label: string;
  children: ChangedFileTreeNode[];
}

export type ChangedFileTreeNode = ChangedFileNode | ChangedDirectoryNode;

type Level = Map<string, ChangedFileNode | { kind: "dir"; level: Level }>;

/** The changed files by directory, in the order in which a diff lists them. */
export function buildChangedFileTree(changes: readonly ChangedFile[]): ChangedFileTreeNode[] {
  const top: Level = new Map();
  for (const { path, status } of changes) {
    const directories = path.split("/");
    const name = directories.pop() ?? path;
    let level = top;
    for (const segment of directories) {
      const known = level.get(segment);
      const next: Level = known?.kind === "dir" ? known.level : new Map();
      if (known?.kind !== "dir") level.set(segment, { kind: "dir", level: next });
      level = next;
    }
    level.set(name, { kind: "file", name, path, status });
  }
  return nodesOf(top);
}

function nodesOf(level: Level): ChangedFileTreeNode[] {
  return [...level].map(([name, entry]) => {
    if (entry.kind === "file") return entry;
    const children = nodesOf(entry.level);
    const [only] = children;
    if (children.length === 1 && only?.kind === "dir") {
      return { ...only, name: `${name}/${only.name}`, label: `${name}/${only.label}` };
    }
    return { kind: "dir", name, label: name, children };
  });
}
