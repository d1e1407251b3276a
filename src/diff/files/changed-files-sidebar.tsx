import {
  ChevronRight,
  FileDiff,
  FileMinus2,
  FilePlus2,
  Folder,
  FolderOpen,
  LoaderCircle,
} from "lucide-react";
import { memo, useMemo, useState } from "react";
import { mergeClassNames } from "@/ui/class-names";
import { buildChangedFileTree, type ChangedFile, type ChangedFileTreeNode } from "./changed-file-tree";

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
  return (
    <nav
      aria-label="Changed files"
      className="sticky top-18 hidden max-h-[calc(100dvh-6rem)] w-64 shrink-0 flex-col self-start overflow-hidden rounded-lg border bg-surface lg:flex"
    >
      <p className="flex min-h-9 items-center gap-2 border-b px-3 text-sm font-medium tabular-nums">
        {changes.length.toLocaleString()} {changes.length === 1 ? "file" : "files"} changed
        {loading && <LoaderCircle className="size-4 animate-spin text-muted" aria-label="Loading" />}
      </p>
      <ul className="min-h-0 overflow-y-auto py-1 text-sm">
        {tree.map((node) => (
          <DiffFileTree key={node.name} node={node} depth={0} activeFile={activeFile} onSelect={onSelect} />
        ))}
      </ul>
    </nav>
  );
});

const ROW_CLASSES =
  "flex min-h-7 w-full items-center gap-1.5 py-1 pr-3 text-left hover:bg-raised focus-visible:-outline-offset-2 active:bg-pressed";

function DiffFileTree({
  node,
  depth,
  activeFile,
  onSelect,
}: {
  node: ChangedFileTreeNode;
  depth: number;
  activeFile: string | undefined;
  onSelect: (path: string) => void;
}) {
  const [open, setOpen] = useState(true);
  const style = { paddingLeft: 6 + 10 * depth };
  if (node.kind === "file") {
    const active = node.path === activeFile;
    return (
      <li>
        <button
          type="button"
          title={node.path}
          aria-current={active || undefined}
          onClick={() => onSelect(node.path)}
          className={mergeClassNames(
            ROW_CLASSES,
            active && "bg-accent-soft font-medium hover:bg-accent-soft",
          )}
          style={{ paddingLeft: style.paddingLeft + 18 }}
        >
          <FileChangeStatusIcon status={node.status} />
          <span className="truncate">{node.name}</span>
        </button>
      </li>
    );
  }
  const FolderIcon = open ? FolderOpen : Folder;
  return (
    <li>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className={mergeClassNames(ROW_CLASSES, "text-muted")}
        style={style}
      >
        <ChevronRight className={mergeClassNames("size-3 shrink-0", open && "rotate-90")} aria-hidden />
        <FolderIcon className="size-3.5 shrink-0" aria-hidden />
        <span className="truncate" title={node.label}>
          {node.label}
        </span>
      </button>
      {open && (
        <ul>
          {node.children.map((child) => (
            <DiffFileTree
              key={child.name}
              node={child}
              depth={depth + 1}
              activeFile={activeFile}
              onSelect={onSelect}
            />
          ))}
        </ul>
      )}
    </li>
  );
}

function FileChangeStatusIcon({ status }: { status: string }) {
  if (status === "added") return <FilePlus2 className="size-3.5 shrink-0 text-open" aria-label="Added" />;
  if (status === "deleted")
    return <FileMinus2 className="size-3.5 shrink-0 text-danger" aria-label="Deleted" />;
  return <FileDiff className="size-3.5 shrink-0 text-muted" aria-label="Modified" />;
}
