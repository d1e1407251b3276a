/*
 * Turns the changed files into a tree, flattens what is open of it into rows, and draws those rows
 * in groups. The sidebar holds which directories are closed, by their place in the tree; a press
 * on one changes that set, from which the rows are made anew. A press on a file only reports its
 * path, and the parent answers with the active file.
 */
import {
  ChevronRight,
  FileDiff,
  FileMinus2,
  FilePlus2,
  Folder,
  FolderOpen,
  LoaderCircle,
} from "lucide-react";
import { memo, useCallback, useMemo, useState } from "react";
import { countedText } from "@/lib/number-text";
import { ListPart, useDrawnParts } from "@/ui/list-part";
import { Name } from "@/ui/name";
import { type ChangedFile, filePath } from "../file-diff";
import { buildChangedFileTree, type ChangedFileNode, type ChangedFileTreeNode } from "./changed-file-tree";

interface TreeRow {
  node: ChangedFileTreeNode;
  depth: number;
  /** Tells rows of one name apart. */
  place: string;
}

/** The tree from top to bottom, without what closed directories hold. */
function rowsOf(
  nodes: readonly ChangedFileTreeNode[],
  closed: ReadonlySet<string>,
  above = "",
  depth = 0,
): TreeRow[] {
  return nodes.flatMap((node) => {
    // The place of the directory above already ends with a slash, so a file main.rs in the folded
    // directory src/app gets "src/app/main.rs". The slash also keeps a directory apart from a file
    // of its name.
    const place = `${above}${node.name}${node.kind === "dir" ? "/" : ""}`;
    const row = { node, depth, place };
    // Directories closed within a closed one stay in the set, so they are still closed when it
    // opens again.
    if (node.kind === "file" || closed.has(place)) return [row];
    return [row, ...rowsOf(node.children, closed, place, depth + 1)];
  });
}

/**
 * 100 rows make groups of 40, 40 and 20.
 */
const GROUP_SIZE = 40;
const DRAWN_GROUPS = { first: 1, most: 10 };
/**
 * In pixels, and the same as min-h-7 in ROW_CLASSES at the usual root size. Change both together,
 * or the height given for a group no longer fits its rows.
 */
const ROW_HEIGHT = 28;

/** The tree of changed files, beside a diff on wide screens. */
export const ChangedFilesSidebar = memo(function ChangedFilesSidebar({
  changes,
  activeFile,
  onSelect,
  loading,
}: {
  changes: readonly ChangedFile[];
  activeFile: string | undefined;
  onSelect: (path: string) => void;
  loading: boolean;
}) {
  const tree = useMemo(() => buildChangedFileTree(changes), [changes]);
  // Holds the closed directories, not the open ones, so that those which come with later changes
  // start open.
  const [closed, setClosed] = useState<ReadonlySet<string>>(new Set());
  const rows = useMemo(() => rowsOf(tree, closed), [tree, closed]);
  // Works from the state it is handed, so the callback stays the same and the memoized rows aren't
  // drawn again for it.
  const toggle = useCallback(
    (place: string) => setClosed((now) => (now.has(place) ? without(now, place) : new Set(now).add(place))),
    [],
  );
  const groupCount = Math.ceil(rows.length / GROUP_SIZE);
  const drawn = useDrawnParts(groupCount, DRAWN_GROUPS);
  const groups = Array.from({ length: groupCount }, (_, index) =>
    rows.slice(index * GROUP_SIZE, (index + 1) * GROUP_SIZE),
  );
  // A place can serve as the key because the tree keeps one entry for each name on a level.
  const rowOf = ({ node, depth, place }: TreeRow) =>
    node.kind === "file" ? (
      <FileRow
        key={place}
        node={node}
        depth={depth}
        active={filePath(node.file) === activeFile}
        onSelect={onSelect}
      />
    ) : (
      <DirectoryRow
        key={place}
        label={node.label}
        depth={depth}
        place={place}
        open={!closed.has(place)}
        onToggle={toggle}
      />
    );
  // The count is of all changes, also of those in closed directories.
  return (
    <nav
      aria-label="Changed files"
      className="sticky top-18 hidden max-h-[calc(100dvh-6rem)] w-64 shrink-0 flex-col self-start overflow-hidden rounded-lg border bg-surface lg:flex"
    >
      <p className="flex min-h-9 items-center gap-2 border-b px-3 text-sm font-medium tabular-nums">
        {countedText(changes.length, "file")} changed
        {loading && <LoaderCircle className="size-4 animate-spin text-muted" aria-label="Loading" />}
      </p>
      <ul className="min-h-0 overflow-y-auto py-1 text-sm">
        {groups.map((group, index) => (
          <ListPart
            // biome-ignore lint/suspicious/noArrayIndexKey: a group is its place in the list
            key={index}
            as="li"
            wanted={index < drawn}
            text={group.map(({ node }) => node.name).join("\n")}
            height={group.length * ROW_HEIGHT}
            rowHeight={ROW_HEIGHT}
            className="pl-10 whitespace-pre text-muted"
          >
            {() => group.map(rowOf)}
          </ListPart>
        ))}
      </ul>
    </nav>
  );
});

/**
 * Copies first: the given set is React state, and changing it in place would go unnoticed.
 */
function without(set: ReadonlySet<string>, value: string): ReadonlySet<string> {
  const rest = new Set(set);
  rest.delete(value);
  return rest;
}

/**
 * The focus outline lies inside the row, as the scrolling list would cut off one around it.
 */
const ROW_CLASSES =
  "flex min-h-7 w-full items-center gap-1.5 py-1 pr-3 text-left hover:bg-raised focus-visible:-outline-offset-2 active:bg-pressed";

/**
 * In pixels: a directory at depth 2 starts at 26, and a file there at 44. The 18 between them are
 * the arrow's 12 and the gap of 6 after it.
 */
const indentOf = (depth: number) => 6 + 10 * depth;
/** Files stand under the names of directories, not under their arrows. */
const ARROW_WIDTH = 18;

const FileRow = memo(function FileRow({
  node,
  depth,
  active,
  onSelect,
}: {
  node: ChangedFileNode;
  depth: number;
  active: boolean;
  onSelect: (path: string) => void;
}) {
  const path = filePath(node.file);
  // Other rows get no aria-current at all: React would write false as "false", and the styles
  // apply as soon as the attribute is there.
  return (
    <li>
      <button
        type="button"
        title={path}
        aria-current={active || undefined}
        onClick={() => onSelect(path)}
        className={`${ROW_CLASSES} aria-[current]:bg-accent-soft aria-[current]:font-medium`}
        style={{ paddingLeft: indentOf(depth) + ARROW_WIDTH }}
      >
        <FileChangeStatusIcon file={node.file} />
        <Name>{node.name}</Name>
      </button>
    </li>
  );
});

/**
 * Reports its place, not its label, since directories in different parents may share a label.
 */
const DirectoryRow = memo(function DirectoryRow({
  label,
  depth,
  place,
  open,
  onToggle,
}: {
  label: string;
  depth: number;
  place: string;
  open: boolean;
  onToggle: (place: string) => void;
}) {
  const FolderIcon = open ? FolderOpen : Folder;
  return (
    <li>
      <button
        type="button"
        title={label}
        aria-expanded={open}
        onClick={() => onToggle(place)}
        className={`${ROW_CLASSES} text-muted`}
        style={{ paddingLeft: indentOf(depth) }}
      >
        <ChevronRight className={`size-3 shrink-0 ${open ? "rotate-90" : ""}`} aria-hidden />
        <FolderIcon className="size-3.5 shrink-0" aria-hidden />
        <Name>{label}</Name>
      </button>
    </li>
  );
});

/**
 * A moved file has both sides and so counts as modified.
 */
function FileChangeStatusIcon({ file }: { file: ChangedFile }) {
  if (!file.before) return <FilePlus2 className="size-3.5 shrink-0 text-open" aria-label="Added" />;
  if (!file.after) return <FileMinus2 className="size-3.5 shrink-0 text-danger" aria-label="Deleted" />;
  return <FileDiff className="size-3.5 shrink-0 text-muted" aria-label="Modified" />;
}
