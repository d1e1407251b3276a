/*
 * Shows one changed file as a card that opens and closes, and lets people select, copy and comment
 * on its lines. The card holds what must outlast closing: whether a large diff was asked for, the
 * wrapping, and the comment being written. The lines are mounted when first shown and stay mounted
 * afterwards, with empty rows while closed. A choice of lines runs from the selection hook through
 * chosenLines up to the card, and comes back down as the composing lines under which the table
 * opens its writing box.
 */
import {
  type KeyboardEvent,
  memo,
  type RefObject,
  startTransition,
  useCallback,
  useEffect,
  useId,
  useMemo,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import { formatCount } from "@/lib/number-text";
import { useIsBuzzRepo } from "@/repo/repo-context";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { useCopyWithRecovery } from "@/ui/feedback/use-copy-with-recovery";
import { CopyLinesButton } from "@/ui/source-text/copy-selection-buttons";
import { languageForFilename } from "@/ui/source-text/file-language";
import type { DiffLineAnchor } from "@/ui/source-text/line-anchors";
import { scrollToAnchor } from "@/ui/source-text/use-line-selection";
import { isWrapShortcut } from "@/ui/source-text/wrap-shortcut";
import { type DiffLineChange, type FileDiff, filePath, knownPaths, type TextDifference } from "../file-diff";
import { AddCommentButton, AddCommentMark } from "../inline-comments/add-comment-buttons";
import { type ChosenLines, chosenLines, commentedLines } from "../inline-comments/commented-lines";
import { useDiffComments } from "../inline-comments/diff-comments";
import { SavedComments } from "../inline-comments/saved-comments";
import { DiffPermalinkButton } from "../selection/diff-permalink-button";
import { type DiffLineKey, lineAnchorOfKey, linkedSelection } from "../selection/diff-selection";
import { useDiffSelection } from "../selection/use-diff-selection";
import { DiffFileHeader } from "./diff-file-header";
import { diffRows, keyOfLine, NO_ROWS } from "./diff-rows";
import { DiffTable } from "./diff-table";
import { useDiffTokens } from "./use-diff-tokens";

/** With more changed lines than this, the lines are shown only when asked for. */
const LARGE_DIFF_LINE_LIMIT = 1000;

/**
 * Stands in for a file that has no hunks, so that counts and rows need no special case;
 * changeWithoutLines then tells what happened.
 */
const NO_LINES: TextDifference = { hunks: [], additions: 0, deletions: 0 };

/**
 * What happened to one file: a bar that tells how much, and under it, once opened, the changed lines. A diff may have
 * hundreds of these, so a closed one does next to nothing.
 */
export const FileDiffCard = memo(function FileDiffCard({
  file,
  id,
  open,
  onToggle,
  isActive,
  linked,
  isBeingAnswered,
  chosen,
}: {
  file: FileDiff;
  /** The anchor of the file. */
  id: string;
  open: boolean;
  onToggle: (path: string) => void;
  isActive: boolean;
  /** Where in the file the address leads; each new one is brought into view. */
  linked: DiffLineAnchor | undefined;
  /** An answer that the reader has begun stands on its lines. */
  isBeingAnswered: boolean;
  /** Set when people chose the file elsewhere; each new choice brings the card into view. */
  chosen: object | undefined;
}) {
  const path = filePath(file);
  // Kept between renders because the comments of the lines are gathered again whenever this array
  // is another one.
  const paths = useMemo(() => knownPaths(file), [file]);
  const lines = "hunks" in file ? file : NO_LINES;
  const changeCount = lines.additions + lines.deletions;
  const hasLines = lines.hunks.length > 0;
  // Read at mounting only: 1000 changed lines are shown at once, 1001 wait for the button. A file
  // that changes later doesn't reset it.
  const [wanted, setWanted] = useState(changeCount <= LARGE_DIFF_LINE_LIMIT);
  // Set while rendering, so React starts over before it draws the large-diff notice. The check of
  // wanted keeps this from looping, and nothing sets it back to false.
  if ((linked || isBeingAnswered) && !wanted) setWanted(true);
  const shown = open && wanted && hasLines;
  // Never goes back to false: unmounting the lines on closing would lose their selection.
  const [wasShown, setWasShown] = useState(false);
  if (shown && !wasShown) setWasShown(true);

  const commitId = useDiffComments()?.commitId;
  // Kept with the commit at which it was begun. At another commit the box is hidden and not
  // dropped: begun at A, it is gone at B and there again at A.
  const [begun, setBegun] = useState<{ lines: ChosenLines; commitId: string | undefined }>();
  const composing = begun?.commitId === commitId ? begun?.lines : undefined; // its lines belong to that version
  const setComposing = useCallback(
    (lines: ChosenLines | undefined) => setBegun(lines && { lines, commitId }),
    [commitId],
  );
  const [wrap, setWrap] = useState(true);
  // Asking shown first spares a closed card the making of its rows. For an open one diffRows
  // remembers the result, so asking here and in FileDiffLines costs one pass.
  const wrappable = shown && diffRows(lines).hasLongLines;
  const onKeyDown = (event: KeyboardEvent) => {
    if (!wrappable || !isWrapShortcut(event)) return;
    event.preventDefault();
    setWrap(!wrap);
  };

  const card = useRef<HTMLElement>(null);
  // Only a link to the file as a whole moves the card; one to a line is left to FileDiffLines,
  // which scrolls to the row.
  useScrollOn(linked?.side === null ? linked : undefined, card);
  useScrollOn(chosen, card);

  const toggle = () => {
    // The new state must be in the page before the card is measured; without flushSync the
    // position would be that of the card before the toggle.
    flushSync(() => onToggle(path));
    // Whoever closes a long diff from its middle stays with the file.
    const top = card.current?.getBoundingClientRect().top ?? 0;
    // open is still the value from before the toggle, so true means that the card was just closed.
    // A top of -900 brings it back into view, one of 200 leaves the page where it is.
    if (open && top < 0) card.current?.scrollIntoView();
  };

  return (
    <section
      ref={card}
      id={id}
      aria-label={path}
      tabIndex={-1}
      className={mergeClassNames(
        "scroll-mt-16 overflow-clip rounded-lg border bg-surface outline-none",
        isActive && "border-line-strong",
      )}
      onKeyDown={onKeyDown}
    >
      <DiffFileHeader
        file={file}
        counts={lines}
        open={open}
        onToggle={toggle}
        wrapping={wrappable ? { on: wrap, onToggle: () => setWrap(!wrap) } : undefined}
      />
      <SavedComments filePath={path} composing={shown ? composing : undefined} />
      {open && !wanted && (
        <div className="flex flex-col items-center gap-3 px-4 py-8 text-muted">
          <p>Large diff ({formatCount(changeCount)} lines) not rendered by default.</p>
          <Button variant="outline" onClick={() => startTransition(() => setWanted(true))}>
            Load diff
          </Button>
        </div>
      )}
      {open && !hasLines && <p className="px-4 py-6 text-center text-muted">{changeWithoutLines(file)}</p>}
      {wasShown && (
        <FileDiffLines
          difference={lines}
          language={
            file.kind === "text" ? languageForFilename(path.slice(path.lastIndexOf("/") + 1)) : "text"
          }
          path={path}
          paths={paths}
          id={id}
          shown={shown}
          wrap={wrap}
          linked={linked}
          card={card}
          composing={composing}
          onCompose={setComposing}
        />
      )}
    </section>
  );
});

/** Brings the card into view each time there is another reason to. */
function useScrollOn(reason: object | undefined, card: RefObject<HTMLElement | null>): void {
  // Reasons are compared by identity: a new object scrolls again even if it says the same, while a
  // render with the old one does nothing.
  useEffect(() => {
    if (reason) card.current?.scrollIntoView({ behavior: "smooth" });
  }, [reason, card]);
}

/**
 * The order matters: a deleted binary file is reported as deleted, and the paths are compared only
 * once both sides are known to exist.
 */
function changeWithoutLines({ before, after, kind }: FileDiff): string {
  if (!after) return "File deleted";
  if (!before) return kind === "binary" ? "Binary file added" : "Empty file added";
  if (kind === "binary") return "Binary file changed";
  return before.path === after.path ? "Only the file's mode changed" : "File moved without changes";
}

/** Keeps its selection and its colours while the card is closed. */
function FileDiffLines({
  difference,
  language,
  path,
  paths,
  id,
  shown,
  wrap,
  linked,
  card,
  composing,
  onCompose,
}: {
  difference: TextDifference;
  language: string;
  path: string;
  /** With the one that it had before. */
  paths: readonly string[];
  id: string;
  shown: boolean;
  wrap: boolean;
  linked: DiffLineAnchor | undefined;
  card: RefObject<HTMLElement | null>;
  /** The lines that a comment is being written on. */
  composing: ChosenLines | undefined;
  onCompose: (lines: ChosenLines | undefined) => void;
}) {
  // While closed, the hooks below run on the shared empty rows, so their order stays the same and
  // there is nothing to colour.
  const rows = shown ? diffRows(difference) : NO_ROWS;
  const tokens = useDiffTokens(rows.blocks, language);
  const stopWriting = useCallback(() => onCompose(undefined), [onCompose]);
  // Ends the writing but leaves the selection alone, unlike composer.close, which clears both.
  const writing = { isOpen: composing !== undefined, close: stopWriting };
  const selection = useDiffSelection(card, rows.lineOrder, linked, writing);
  const { selected, followsText, select, clear } = selection;

  const selectedLines = () => linesOf(difference, selected);
  const selectedText = () =>
    selectedLines()
      .map(({ text }) => text)
      .join("\n");

  const discussion = useDiffComments();
  // The hook comes first in the condition so that it runs on every render; behind the && it could
  // be skipped, which React doesn't allow.
  const canComment = !useIsBuzzRepo() && discussion !== undefined;
  const index = discussion?.index;
  const commented = useMemo(
    () => index && commentedLines(index, paths, rows.lineOrder),
    [index, paths, rows.lineOrder],
  );
  const composer = useMemo(
    () => ({
      openOn: (key: DiffLineKey) => {
        select(key);
        // Built from the key itself: selected still holds the lines from before select was called.
        onCompose(chosenLines(linesOf(difference, new Set([key]))));
      },
      reopen: onCompose,
      close: () => {
        onCompose(undefined);
        clear();
      },
    }),
    [difference, select, clear, onCompose],
  );
  const commentOnSelection = () => onCompose(chosenLines(selectedLines()));
  const commentOn = (key: DiffLineKey) => (selected.has(key) ? commentOnSelection() : composer.openOn(key));
  const lines = useRef<HTMLDivElement>(null);
  const hintId = useId();
  const copy = useCopyWithRecovery();
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const isCommand = event.ctrlKey || event.metaKey;
    // When the selection follows the browser's text selection, the key is left to the browser,
    // which copies just the marked text.
    if (isCommand && event.key === "c" && selected.size > 0 && !followsText) {
      event.preventDefault();
      copy(selectedText());
    }
    if (isCommand || event.altKey) return;
    // Enter that finds no focused line, or comes where commenting isn't possible, goes on to
    // moveByKey like other keys.
    const focused = event.key === "Enter" && canComment ? selection.focusedLine(event.target) : undefined;
    if (focused) {
      event.preventDefault();
      commentOn(focused);
    } else selection.moveByKey(event);
  };

  const linkedLine = linked && linkedSelection(linked, rows.lineOrder)?.anchor;
  // A ref, since remembering the link that was followed needs no new render. Without it, a link
  // would be followed again when linkedLine changes.
  const followed = useRef<DiffLineAnchor>(undefined);
  useEffect(() => {
    if (!linkedLine || followed.current === linked) return;
    // The link counts as followed only once the row is there. What scrollToAnchor returns becomes
    // the effect's cleanup, so if the effect is torn down earlier, its next run tries again.
    return scrollToAnchor(lineAnchorOfKey(id, linkedLine), (row) => {
      followed.current = linked;
      flash(row);
    });
  }, [linked, linkedLine, id]);

  if (!shown) return null;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would be part of a form
    <div
      ref={lines}
      role="group"
      aria-label="Changed lines"
      aria-describedby={hintId}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: from here arrow keys lead to the lines
      tabIndex={0}
      data-by-keyboard={selection.isReachedByKeyboard || undefined}
      className="group/lines relative scroll-mt-25 outline-none"
      onKeyDown={onKeyDown}
      {...selection.handlers}
    >
      <p
        id={hintId}
        className="pointer-events-none absolute top-1 right-2 z-10 hidden rounded-md border bg-surface px-2 py-1 text-xs text-muted shadow-float group-data-by-keyboard/lines:group-focus-visible/lines:block"
      >
        {canComment ? "↑ ↓ select lines, Enter comments on them" : "↑ ↓ select lines"}
      </p>
      <DiffTable
        fileId={id}
        rows={rows}
        tokens={tokens}
        wrap={wrap}
        selected={selected}
        linkedLine={linkedLine}
        filePath={path}
        commented={commented}
        composing={composing}
        composer={composer}
      >
        {canComment && <AddCommentButton onAdd={commentOnSelection} />}
        <CopyLinesButton getText={selectedText} />
        <DiffPermalinkButton fileId={id} selected={selected} />
      </DiffTable>
      {canComment && <AddCommentMark lines={lines} lineOrder={rows.lineOrder} onAdd={commentOn} />}
    </div>
  );
}

/**
 * Walks the hunks and not the keys, so the lines come out in the order of the diff however they
 * were selected. Keys without a line are passed over.
 */
function linesOf({ hunks }: TextDifference, keys: ReadonlySet<DiffLineKey>): DiffLineChange[] {
  return hunks.flatMap(({ changes }) => changes).filter((line) => keys.has(keyOfLine(line)));
}

const FLASH_MS = 2000;

function flash(row: HTMLElement): void {
  const marked = { boxShadow: "inset 0 0 0 2px var(--accent)" };
  // The frame keeps its full colour for 0.7 of the time, 1400 ms, and fades in the remaining 600.
  // With no fill mode set, the row's own style applies again afterwards.
  row.animate([marked, { ...marked, offset: 0.7 }, { boxShadow: "inset 0 0 0 2px transparent" }], FLASH_MS);
}
