/*
 * Lists one directory as rows of links, split into groups so that a long directory need not be
 * drawn at once. The list element does the listening for its rows: each row carries its index in a
 * data attribute, and the handlers look the entry up from that. Pointing at a row or focusing it
 * passes the entry to the read-ahead hook, and a plain click hands the entry to the open hook
 * together with what the read-ahead returns. The row of the open file is scrolled into view inside
 * the list.
 */
import { CornerLeftUp, File, FileSymlink, Folder, FolderGit2, LoaderCircle } from "lucide-react";
import { type MouseEvent, memo, useEffect, useRef } from "react";
import { Link } from "react-router";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { ListPart, useDrawnParts } from "@/ui/list-part";
import { useIsMobile } from "@/ui/mobile-layout";
import { Name } from "@/ui/name";
import { useArrival } from "./arrive-at-place";
import { FILE_ROW_CLASSES } from "./code-skeletons";
import type { TreeListingEntry } from "./tree-listing";
import { useOpenEntry } from "./use-open-entry";
import { usePointedFileReads } from "./use-pointed-file-reads";

const ROW_CLASSES = mergeClassNames(
  FILE_ROW_CLASSES,
  "hover:bg-raised focus-visible:-outline-offset-2 active:bg-pressed",
);
/**
 * The hover colour is set again because ROW_CLASSES brings its own, which would cover the accent
 * under the pointer.
 */
const ACTIVE_ROW_CLASSES = mergeClassNames(ROW_CLASSES, "bg-accent-soft hover:bg-accent-soft");
const ICONS = { directory: Folder, file: File, link: FileSymlink, submodule: FolderGit2 };
/**
 * Entries in one group: 120 entries make three groups, the last with 20 rows.
 */
const GROUP_SIZE = 50;
/**
 * Counted in groups, not rows: 3 groups are up to 150 rows, 10 are up to 500.
 */
const DRAWN_GROUPS = { first: 3, most: 10 };

/** One directory, with the way up. */
export function FileTreeRows({
  entries,
  currentPath,
  currentRef,
  treeUrl,
  activeFile,
  pool,
  className,
}: {
  entries: readonly TreeListingEntry[];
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
  // A directory never matches, even under the same name. The result is -1 when no file is open or
  // when it isn't in this directory.
  const activeIndex = activeFile
    ? entries.findIndex(({ name, type }) => type !== "directory" && name === activeFile)
    : -1;
  const groupCount = Math.ceil(entries.length / GROUP_SIZE);
  const drawn = useDrawnParts(groupCount, DRAWN_GROUPS);
  // Pixels for one row, from which a group's height is worked out: 50 rows make 1850, or 2250 on
  // mobile. Keep it in step with the height that the row classes really give.
  const rowHeight = useIsMobile() ? 45 : 37;
  const ahead = usePointedFileReads(pool);
  const { busyPath, open } = useOpenEntry(pool);

  // With a file open beside it the list names no place of its own, as the file is then what people
  // came for.
  useArrival(list, activeFile === undefined ? `${currentRef}:${currentPath}` : undefined);
  // Within the list only: the page itself stays where it is.
  useEffect(() => {
    const box = list.current;
    // FileTreeRow sets this attribute on the active row alone. The row's group is asked for below
    // however far down it is, so that there is a row to find.
    const row = activeIndex < 0 ? null : box?.querySelector("[aria-current]");
    if (!box || !(row instanceof HTMLElement)) return;
    const top = row.getBoundingClientRect().top - box.getBoundingClientRect().top;
    // Here top is the distance from the visible upper edge of the list. In a box 400 high with the
    // row at 900, scrollTop grows by 900 - 200 = 700, which brings the row's top to the middle. A
    // row that is fully in view moves nothing.
    if (top < 0 || top + row.offsetHeight > box.clientHeight) box.scrollTop += top - box.clientHeight / 2;
  }, [activeIndex]);

  const entryAt = (target: EventTarget): TreeListingEntry | undefined => {
    const link = target instanceof Element ? target.closest("a") : null;
    // The parent link has no index, and a press between rows has no link: Number(undefined) is
    // NaN, and looking that up gives undefined.
    return entries[Number(link?.dataset.entry)];
  };
  const onClick = (event: MouseEvent) => {
    const entry = entryAt(event.target);
    const isPlain = !(event.metaKey || event.ctrlKey || event.shiftKey || event.altKey);
    // Other buttons and modified clicks are left to the browser, so a row can still be opened in a
    // new tab. The parent link also passes here and is handled by its own Link.
    if (!entry || event.button !== 0 || !isPlain) return;
    // Rows are plain anchors: without this the browser would load the address as a new page.
    event.preventDefault();
    open(entry, treeUrl(currentRef, entry.path), ahead.finish(entry));
  };
  // The parent link cuts the path at its last slash: "src/ui" leads to "src". For "src"
  // lastIndexOf gives -1, which is raised to 0, so the slice is empty and means the root.
  return (
    // One listener for all: a directory may hold thousands of entries.
    // biome-ignore lint/a11y/useKeyWithClickEvents: links turn keys into clicks
    <ul
      ref={list}
      aria-label="Files"
      className={mergeClassNames(
        "scroll-mt-80 divide-y overflow-hidden rounded-lg border bg-surface",
        className,
      )}
      onClick={onClick}
      // A finger that scrolls points at nothing.
      onPointerOver={({ pointerType, target }) => pointerType === "mouse" && ahead.point(entryAt(target))}
      onPointerLeave={() => ahead.point(undefined)}
      onFocus={({ target }) => ahead.point(entryAt(target))}
    >
      {currentPath !== "" && (
        // Stays in view in a list that scrolls.
        <li className="sticky top-0 z-10 bg-surface">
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
      {Array.from({ length: groupCount }, (_, group) => {
        // Offset of the group in the whole list, needed because rows carry their index among all
        // entries: the row at index 5 of group 2 is entry 105.
        const first = group * GROUP_SIZE;
        const rows = entries.slice(first, first + GROUP_SIZE);
        // The key holds ref and path, so a group is not reused for another directory. With no
        // active file, Math.floor(-1 / 50) is -1, which equals no group.
        return (
          <ListPart
            key={`${currentRef}:${currentPath}:${first}`}
            as="li"
            wanted={group < drawn || group === Math.floor(activeIndex / GROUP_SIZE)}
            text={rows.map(({ name }) => name).join("\n")}
            height={rows.length * rowHeight}
            rowHeight={rowHeight}
            className="pl-11 whitespace-pre"
          >
            {() =>
              rows.map((entry, index) => (
                <FileTreeRow
                  key={entry.name}
                  index={first + index}
                  name={entry.name}
                  type={entry.type}
                  href={treeUrl(currentRef, entry.path)}
                  active={first + index === activeIndex}
                  busy={entry.path === busyPath}
                />
              ))
            }
          </ListPart>
        );
      })}
    </ul>
  );
}

/**
 * Takes only strings, numbers and booleans, which memo can compare by value. When busyPath
 * changes, just the rows whose busy flag changed are drawn again; an entry object or a handler as
 * a prop could spoil that.
 */
const FileTreeRow = memo(function FileTreeRow({
  index,
  name,
  type,
  href,
  active,
  busy,
}: {
  index: number;
  name: string;
  type: TreeListingEntry["type"];
  href: string;
  active: boolean;
  busy: boolean;
}) {
  const isDirectory = type === "directory";
  const Icon = busy ? LoaderCircle : ICONS[type];
  return (
    <li>
      <a
        href={href}
        data-entry={index}
        aria-busy={busy || undefined}
        aria-current={active ? "page" : undefined}
        className={active ? ACTIVE_ROW_CLASSES : ROW_CLASSES}
      >
        <Icon
          aria-hidden
          className={`size-4 shrink-0 ${active ? "text-accent" : "text-muted"} ${busy ? "animate-spin" : isDirectory ? "fill-current/25" : ""}`}
        />
        <Name className={isDirectory || active ? "font-medium" : undefined}>{name}</Name>
        {/^readme/i.test(name) && <Badge variant="secondary">README</Badge>}
      </a>
    </li>
  );
});
