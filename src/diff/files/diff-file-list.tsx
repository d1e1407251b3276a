import { LoaderCircle } from "lucide-react";
import { memo, type ReactNode, useCallback, useMemo, useState } from "react";
import { useLocation } from "react-router";
import { type DiffLineAnchor, diffFileAnchorId, parseDiffLineAnchor } from "@/ui/source-text/line-anchors";
import { useGrowingCount } from "@/ui/use-growing-count";
import { diffFilePath, type ParsedFileDiff, parseUnifiedDiff } from "../text/unified-diff-parser";
import type { ChangedFile } from "./changed-file-tree";
import { DeferredFileDiff } from "./deferred-file-diff";
import { FileDiff } from "./file-diff";

interface Link {
  path: string;
  anchor: DiffLineAnchor;
}

/** Where in the diff the page's address leads. Following the same link again makes another one of it. */
function useLink(files: readonly ParsedFileDiff[]): Link | undefined {
  const { hash, key } = useLocation();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each visit counts, also of the same address
  return useMemo(() => {
    const anchor = parseDiffLineAnchor(hash);
    const file =
      anchor && files.find((candidate) => diffFileAnchorId(diffFilePath(candidate)) === anchor.cardId);
    return file ? { path: diffFilePath(file), anchor } : undefined;
  }, [files, hash, key]);
}

const CARDS_AT_A_TIME = { first: 20, step: 20 };

const CLOSED_CARD_HEIGHT = 46;
const GAP = 8;

/** One card for each file that is built; as much room as closed cards take for those between them. */
function cardsAndPlaces<File>(
  files: readonly File[],
  cardOf: (file: File, index: number) => ReactNode | undefined,
): ReactNode[] {
  const elements: ReactNode[] = [];
  let waiting = 0;
  const leaveRoom = () => {
    if (waiting === 0) return;
    const height = waiting * (CLOSED_CARD_HEIGHT + GAP) - GAP;
    elements.push(<div key={`before ${elements.length}`} className="shrink-0" style={{ height }} />);
    waiting = 0;
  };
  files.forEach((file, index) => {
    const card = cardOf(file, index);
    if (card === undefined) {
      waiting += 1;
    } else {
      leaveRoom();
      elements.push(card);
    }
  });
  leaveRoom();
  return elements;
}

const NO_FILES: readonly ChangedFile[] = [];

/** The files of a diff, one card for each. What an address leads to is opened and brought into view. */
export const DiffFileList = memo(function DiffFileList({
  diff,
  defaultCollapsed = true,
  expandedFile,
  loadingFiles = NO_FILES,
}: {
  /** As git writes it. */
  diff: string;
  defaultCollapsed?: boolean;
  /** The file that was chosen beside the list: it is opened, and others closed. A new object for each choice. */
  expandedFile?: { path: string } | undefined;
  /** Files whose part of the diff is still to come. */
  loadingFiles?: readonly ChangedFile[];
}) {
  const files = useMemo(() => parseUnifiedDiff(diff), [diff]);
  const link = useLink(files);
  /** Which cards were opened or closed here; all others are as they came. */
  const [openByPath, setOpenByPath] = useState<ReadonlyMap<string, boolean>>(new Map());
  const isOpen = (path: string) => openByPath.get(path) ?? !defaultCollapsed;
  const toggle = useCallback(
    (path: string) => setOpenByPath((now) => new Map(now).set(path, !(now.get(path) ?? !defaultCollapsed))),
    [defaultCollapsed],
  );

  const [followed, setFollowed] = useState<{ link?: Link; expandedFile?: { path: string } }>({});
  if (link !== followed.link || expandedFile !== followed.expandedFile) {
    const next = new Map(openByPath);
    if (expandedFile && expandedFile !== followed.expandedFile) {
      const before = followed.expandedFile?.path ?? followed.link?.path;
      for (const path of files.map(diffFilePath)) if (path !== before) next.set(path, false);
      next.set(expandedFile.path, true);
    }
    if (link && link !== followed.link) next.set(link.path, true);
    setOpenByPath(next);
    setFollowed({ ...(link && { link }), ...(expandedFile && { expandedFile }) });
  }

  const count = files.length + loadingFiles.length;
  const built = useGrowingCount(count, diff, CARDS_AT_A_TIME);
  if (count === 0) return <p className="py-8 text-center text-muted">No changes found in this diff.</p>;
  const activePath = expandedFile?.path ?? link?.path;
  /** Others have their room kept until it is their turn. */
  const isBuilt = (path: string, index: number) => index < built || path === activePath;
  return (
    <div className="flex min-w-0 flex-col gap-2">
      <p className="flex min-h-8 flex-wrap items-center gap-x-3 text-sm text-muted tabular-nums">
        Showing {count.toLocaleString()} changed {count === 1 ? "file" : "files"}
        {loadingFiles.length > 0 ? (
          <LoaderCircle className="size-4 animate-spin" aria-label="Loading" />
        ) : (
          <LineTotals files={files} />
        )}
      </p>
      {cardsAndPlaces(files, (file, index) => {
        const path = diffFilePath(file);
        if (!isBuilt(path, index)) return undefined;
        return (
          <FileDiff
            key={`${file.from}\0${file.to}\0${index}`}
            file={file}
            open={isOpen(path)}
            onToggle={toggle}
            isActive={activePath !== undefined && [path, file.from, file.to].includes(activePath)}
            linked={link?.path === path ? link.anchor : undefined}
          />
        );
      })}
      {cardsAndPlaces(loadingFiles, (change, index) =>
        isBuilt(change.path, index) ? <DeferredFileDiff key={change.path} change={change} /> : undefined,
      )}
    </div>
  );
});

function LineTotals({ files }: { files: readonly ParsedFileDiff[] }) {
  const additions = files.reduce((sum, file) => sum + file.additions, 0);
  const deletions = files.reduce((sum, file) => sum + file.deletions, 0);
  return (
    <span className="flex gap-2 font-medium">
      <span className="text-open">
        <span aria-hidden>+{additions.toLocaleString()}</span>
        <span className="sr-only">{additions.toLocaleString()} lines added</span>
      </span>
      <span className="text-danger">
        <span aria-hidden>-{deletions.toLocaleString()}</span>
        <span className="sr-only">{deletions.toLocaleString()} lines deleted</span>
      </span>
    </span>
  );
}
