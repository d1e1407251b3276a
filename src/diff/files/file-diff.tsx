import { type KeyboardEvent, memo, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { useCopyWithRecovery } from "@/ui/feedback/use-copy-with-recovery";
import { useIsMobile } from "@/ui/mobile-layout";
import { CopyLinesButton } from "@/ui/source-text/copy-selection-buttons";
import { languageForFilename } from "@/ui/source-text/file-language";
import { type DiffLineAnchor, diffFileAnchorId } from "@/ui/source-text/line-anchors";
import { scrollToAnchor } from "@/ui/source-text/use-line-selection";
import { DiffPermalinkButton } from "../selection/diff-permalink-button";
import { lineAnchorOfKey, linkedSelection } from "../selection/diff-selection";
import { useDiffSelection } from "../selection/use-diff-selection";
import { diffFilePath, type ParsedFileDiff } from "../text/unified-diff-parser";
import { DiffFileHeader } from "./diff-file-header";
import { diffRows, keyOfLine, lineText, NO_ROWS } from "./diff-rows";
import { DiffTable } from "./diff-table";
import { useDiffTokens } from "./use-diff-tokens";

/** With more changed lines than this, the lines are shown only when asked for. */
export const LARGE_DIFF_LINE_LIMIT = 1000;

/** What happened to one file: a bar that tells how much, and under it, once opened, the changed lines. */
export const FileDiff = memo(function FileDiff({
  file,
  open,
  onToggle,
  isActive,
  linked,
}: {
  file: ParsedFileDiff;
  open: boolean;
  onToggle: (path: string) => void;
  isActive: boolean;
  /** Where in the file the address leads; each new one is brought into view. */
  linked: DiffLineAnchor | undefined;
}) {
  const path = diffFilePath(file);
  const changeCount = file.additions + file.deletions;
  const [wanted, setWanted] = useState(changeCount <= LARGE_DIFF_LINE_LIMIT);
  if (linked && !wanted) setWanted(true);
  const rows = open && wanted ? diffRows(file) : NO_ROWS;
  const tokens = useDiffTokens(rows.blocks, languageForFilename(path.slice(path.lastIndexOf("/") + 1)));

  const isMobile = useIsMobile();
  const [wrapWanted, setWrap] = useState(true);
  const wrappable = !isMobile && rows.hasLongLines;
  const wrap = !isMobile && (wrapWanted || !wrappable);

  const card = useRef<HTMLElement>(null);
  const { selected, followsText, handlers } = useDiffSelection(card, rows.lineOrder, linked);
  const selectedText = () =>
    file.chunks
      .flatMap(({ changes }) => changes)
      .filter((line) => selected.has(keyOfLine(line)))
      .map(lineText)
      .join("\n");
  const copy = useCopyWithRecovery();
  const onKeyDown = (event: KeyboardEvent) => {
    if ((event.ctrlKey || event.metaKey) && event.key === "c" && selected.size > 0 && !followsText) {
      event.preventDefault();
      copy(selectedText());
    } else if (event.altKey && event.key.toLowerCase() === "z" && wrappable) {
      event.preventDefault();
      setWrap(!wrap);
    }
  };

  const linkedLine = linked && linkedSelection(linked, rows.lineOrder)?.anchor;
  const followed = useRef<DiffLineAnchor>(undefined);
  useEffect(() => {
    if (!linked || followed.current === linked) return;
    if (linked.side === null) {
      followed.current = linked;
      card.current?.scrollIntoView({ behavior: "smooth" });
    } else if (linkedLine) {
      return scrollToAnchor(lineAnchorOfKey(path, linkedLine), (row) => {
        followed.current = linked;
        flash(row);
      });
    }
  }, [linked, linkedLine, path]);

  const toggle = () => {
    flushSync(() => onToggle(path));
    // Whoever closes a long diff from its middle stays with the file.
    const top = card.current?.getBoundingClientRect().top ?? 0;
    if (open && top < 0) card.current?.scrollIntoView();
  };

  return (
    <section
      ref={card}
      id={diffFileAnchorId(path)}
      aria-label={path}
      tabIndex={-1}
      className={mergeClassNames(
        "scroll-mt-16 overflow-clip rounded-lg border bg-surface outline-none",
        isActive && "border-accent",
      )}
      onKeyDown={onKeyDown}
      {...handlers}
    >
      <DiffFileHeader
        file={{
          path,
          isNew: file.new,
          isDeleted: file.deleted,
          ...(!file.new && !file.deleted && file.from !== file.to && { movedFrom: file.from }),
          modes: changedModes(file),
          counts: file,
        }}
        open={open}
        onToggle={toggle}
        wrapping={wrappable ? { on: wrap, onToggle: () => setWrap(!wrap) } : undefined}
      />
      {open && !wanted && (
        <div className="flex flex-col items-center gap-3 px-4 py-8 text-muted">
          <p>Large diff ({changeCount.toLocaleString()} lines) not rendered by default.</p>
          <Button variant="outline" onClick={() => setWanted(true)}>
            Load diff
          </Button>
        </div>
      )}
      {open && file.chunks.length === 0 && (
        <p className="px-4 py-6 text-center text-muted">{changeWithoutLines(file)}</p>
      )}
      {rows.blocks.length > 0 && (
        <DiffTable
          filePath={path}
          rows={rows}
          tokens={tokens}
          wrap={wrap}
          selected={selected}
          linkedLine={linkedLine}
        >
          <CopyLinesButton getText={selectedText} />
          <DiffPermalinkButton filePath={path} selected={selected} />
        </DiffTable>
      )}
    </section>
  );
});

const FLASH_MS = 2000;

function flash(row: HTMLElement): void {
  const marked = { boxShadow: "inset 0 0 0 2px var(--accent)" };
  row.animate([marked, { ...marked, offset: 0.7 }, { boxShadow: "inset 0 0 0 2px transparent" }], FLASH_MS);
}

function changedModes({ oldMode, newMode }: ParsedFileDiff): { from: string; to: string } | undefined {
  return oldMode !== undefined && newMode !== undefined ? { from: oldMode, to: newMode } : undefined;
}

function changeWithoutLines(file: ParsedFileDiff): string {
  if (file.deleted) return "File deleted";
  if (file.new) return file.binary ? "Binary file added" : "Empty file added";
  if (file.binary) return "Binary file changed";
  return file.from === file.to ? "Only the file's mode changed" : "File moved without changes";
}
