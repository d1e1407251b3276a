import { CornerLeftUp, File, Folder, LoaderCircle } from "lucide-react";
import { type MouseEvent, useEffect, useRef, useState } from "react";
import { Link, useNavigate } from "react-router";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { Skeleton } from "@/ui/controls/skeleton";
import { downloadBlobIfBinary } from "./download-blob";
import type { TreeListingEntry } from "./tree-listing";

const ROW_CLASSES =
  "flex h-9 items-center gap-2.5 px-4 text-base hover:bg-raised focus-visible:-outline-offset-2 active:bg-pressed max-md:h-11 max-sm:px-3";
const PLACEHOLDER_WIDTHS = ["w-24", "w-32", "w-20", "w-40", "w-28", "w-36"];

/** One directory, with the way up. */
export function FileTreeRows({
  loading,
  entries,
  currentPath,
  currentRef,
  treeUrl,
  activeFile,
  pool,
  className,
}: {
  loading: boolean;
  entries: readonly TreeListingEntry[] | undefined;
  /** Of the directory; empty for the root. */
  currentPath: string;
  currentRef: string;
  treeUrl: (ref: string, path?: string) => string;
  /** The name of the file that is open beside the list. */
  activeFile?: string;
  pool: GitServerPool | undefined;
  className?: string;
}) {
  const list = useRef<HTMLUListElement>(null);
  // Within the list only: the page itself stays where it is.
  useEffect(() => {
    const box = list.current;
    const row = activeFile === undefined ? null : box?.querySelector("[aria-current]");
    if (!box || !(row instanceof HTMLElement)) return;
    const top = row.offsetTop - box.offsetTop;
    if (top < box.scrollTop || top + row.offsetHeight > box.scrollTop + box.clientHeight) {
      box.scrollTop = top - box.clientHeight / 2;
    }
  }, [activeFile]);

  const classes = mergeClassNames("divide-y overflow-hidden rounded-lg border bg-surface", className);
  if (!entries) {
    if (!loading) return null;
    return (
      <div role="status" className={classes}>
        <span className="sr-only">Loading files…</span>
        {PLACEHOLDER_WIDTHS.map((width) => (
          <div key={width} className={mergeClassNames(ROW_CLASSES, "pointer-events-none")}>
            <Skeleton className="size-4" />
            <Skeleton className={mergeClassNames("h-3.5", width)} />
          </div>
        ))}
      </div>
    );
  }
  return (
    <ul ref={list} aria-label="Files" className={classes}>
      {currentPath !== "" && (
        <li>
          <Link
            to={treeUrl(currentRef, currentPath.slice(0, Math.max(currentPath.lastIndexOf("/"), 0)))}
            aria-label="Parent directory"
            className={ROW_CLASSES}
          >
            <CornerLeftUp className="size-4 shrink-0 text-muted" aria-hidden />
            <span className="text-muted">..</span>
          </Link>
        </li>
      )}
      {entries.length === 0 && <li className="px-4 py-6 text-center text-muted">Empty directory</li>}
      {entries.map((entry) => (
        <FileTreeRow
          key={entry.name}
          entry={entry}
          to={treeUrl(currentRef, entry.path)}
          active={entry.type === "file" && entry.name === activeFile}
          pool={pool}
        />
      ))}
    </ul>
  );
}

function FileTreeRow({
  entry: { name, type, hash },
  to,
  active,
  pool,
}: {
  entry: TreeListingEntry;
  to: string;
  active: boolean;
  pool: GitServerPool | undefined;
}) {
  const navigate = useNavigate();
  const [busy, setBusy] = useState(false);
  const isDirectory = type === "directory";

  const openFile = async (event: MouseEvent) => {
    const isPlainClick =
      event.button === 0 && !(event.metaKey || event.ctrlKey || event.shiftKey || event.altKey);
    if (!isPlainClick || !pool || hash === undefined) return;
    event.preventDefault();
    if (busy) return;
    setBusy(true);
    const isSaved = await downloadBlobIfBinary(pool, name, hash).catch(() => false);
    setBusy(false);
    if (!isSaved) navigate(to);
  };

  const Icon = busy ? LoaderCircle : isDirectory ? Folder : File;
  return (
    <li>
      <Link
        to={to}
        onClick={isDirectory ? undefined : openFile}
        aria-busy={busy || undefined}
        aria-current={active ? "page" : undefined}
        className={mergeClassNames(ROW_CLASSES, active && "bg-accent-soft hover:bg-accent-soft")}
      >
        <Icon
          aria-hidden
          className={mergeClassNames(
            "size-4 shrink-0 text-muted",
            busy && "animate-spin",
            isDirectory && "fill-current/25",
            active && "text-accent",
          )}
        />
        <span className={mergeClassNames("truncate", (isDirectory || active) && "font-medium")}>{name}</span>
        {/^readme/i.test(name) && <Badge variant="secondary">README</Badge>}
      </Link>
    </li>
  );
}
