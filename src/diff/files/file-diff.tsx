/*
 * Shows the change of one parsed file as a card whose open state belongs to the caller. The card
 * decides whether its lines are wanted and whether they wrap, and mounts them when they are first
 * shown. From then on closing only empties them, so the hooks that hold the selection live on.
 * Links are split by their target: the card scrolls to itself for a link to the file, and the
 * lines scroll to the row for a link to a line.
 */
import { type KeyboardEvent, memo, type RefObject, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { useCopyWithRecovery } from "@/ui/feedback/use-copy-with-recovery";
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

/**
 * What happened to one file: a bar that tells how much, and under it, once opened, the changed lines. A diff may have
 * hundreds of these, so a closed one does next to nothing.
 */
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
  // The count matters only at mounting. Exactly 1000 changed lines are still shown unasked, and
  // later changes to the file don't hide lines again.
  const [wanted, setWanted] = useState(changeCount <= LARGE_DIFF_LINE_LIMIT);
  // A link has to reach its line even in a large diff. Setting state while rendering is fine here
  // because the condition is false on the next pass.
  if (linked && !wanted) setWanted(true);
  const shown = open && wanted && file.chunks.length > 0;
  // Tells a card that has never shown lines from one that has been closed: the first mounts
  // nothing below its bar, the second keeps its lines mounted.
  const [wasShown, setWasShown] = useState(false);
  if (shown && !wasShown) setWasShown(true);

  const [wrap, setWrap] = useState(true);
  const wrappable = shown && diffRows(file).hasLongLines;
  const onKeyDown = (event: KeyboardEvent) => {
    // The key is put in lower case because Shift or Caps Lock turns it into "Z". Without long
    // lines there is nothing to toggle, and the key is left alone.
    if (!wrappable || !event.altKey || event.key.toLowerCase() !== "z") return;
    event.preventDefault();
    setWrap(!wrap);
  };

  const card = useRef<HTMLElement>(null);
  // A side of null means that the link names the file and no line in it.
  const leadsToCard = linked?.side === null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each link is followed once
  useEffect(() => {
    // Runs for each new link object, so following the same address again scrolls again, while
    // other renders don't move the page.
    if (leadsToCard) card.current?.scrollIntoView({ behavior: "smooth" });
  }, [linked]);

  const toggle = () => {
    // The closed card must be in the page before its top is read, hence the synchronous render.
    flushSync(() => onToggle(path));
    // Whoever closes a long diff from its middle stays with the file.
    const top = card.current?.getBoundingClientRect().top ?? 0;
    // open is the value from before the click. If the card was closed and its top is at -500,
    // above the window, it is scrolled back; opening never scrolls.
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
        isActive && "border-line-strong",
      )}
      onKeyDown={onKeyDown}
    >
      <DiffFileHeader
        path={path}
        movedFrom={!file.new && !file.deleted && file.from !== file.to ? file.from : undefined}
        isNew={file.new}
        isDeleted={file.deleted}
        modes={file.oldMode && file.newMode && `${file.oldMode} → ${file.newMode}`}
        counts={file}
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
      {wasShown && (
        <FileDiffLines file={file} path={path} shown={shown} wrap={wrap} linked={linked} card={card} />
      )}
    </section>
  );
});

function changeWithoutLines(file: ParsedFileDiff): string {
  // Deletion is asked about first, then newness, so a binary file that was added or deleted isn't
  // reported as merely changed. Paths decide only between the last two cases.
  if (file.deleted) return "File deleted";
  if (file.new) return file.binary ? "Binary file added" : "Empty file added";
  if (file.binary) return "Binary file changed";
  return file.from === file.to ? "Only the file's mode changed" : "File moved without changes";
}

/** Keeps its selection and its colours while the card is closed. */
function FileDiffLines({
  file,
  path,
  shown,
  wrap,
  linked,
  card,
}: {
  file: ParsedFileDiff;
  path: string;
  shown: boolean;
  wrap: boolean;
  linked: DiffLineAnchor | undefined;
  card: RefObject<HTMLElement | null>;
}) {
  const rows = shown ? diffRows(file) : NO_ROWS;
  const tokens = useDiffTokens(rows.blocks, languageForFilename(path.slice(path.lastIndexOf("/") + 1)));
  const { selected, followsText, handlers } = useDiffSelection(card, rows.lineOrder, linked);

  // Works only when called, at copying. Lines are filtered in the order of the file, so the order
  // in which they were selected doesn't show in the text.
  const selectedText = () =>
    file.chunks
      .flatMap(({ changes }) => changes)
      .filter((line) => selected.has(keyOfLine(line)))
      .map(lineText)
      .join("\n");
  const copy = useCopyWithRecovery();
  const onKeyDown = (event: KeyboardEvent) => {
    // Lets the browser copy when nothing is selected here or when the selection follows its own
    // text selection. Otherwise its copying is stopped, and the whole selected lines are copied.
    if (!(event.ctrlKey || event.metaKey) || event.key !== "c" || selected.size === 0 || followsText) return;
    event.preventDefault();
    copy(selectedText());
  };

  const linkedLine = linked && linkedSelection(linked, rows.lineOrder)?.anchor;
  const followed = useRef<DiffLineAnchor>(undefined);
  useEffect(() => {
    if (!linkedLine || followed.current === linked) return;
    // The link is marked as followed in the callback and not before, so an effect that is cleaned
    // up before the row is found leaves it to the next run.
    return scrollToAnchor(lineAnchorOfKey(path, linkedLine), (row) => {
      followed.current = linked;
      flash(row);
    });
  }, [linked, linkedLine, path]);

  // Stands after the hooks, which must run in the same order whether the card is open or closed.
  if (!shown) return null;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: lines are selected by mouse; the keyboard copies them
    <div tabIndex={-1} className="outline-none" onKeyDown={onKeyDown} {...handlers}>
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
    </div>
  );
}

const FLASH_MS = 2000;

function flash(row: HTMLElement): void {
  const marked = { boxShadow: "inset 0 0 0 2px var(--accent)" };
  // Repeating the frame at 0.7 holds it for 1400 of the 2000 ms; only the last 600 fade to
  // transparent.
  row.animate([marked, { ...marked, offset: 0.7 }, { boxShadow: "inset 0 0 0 2px transparent" }], FLASH_MS);
}
