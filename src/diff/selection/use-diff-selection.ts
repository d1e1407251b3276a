import {
  type FocusEvent,
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useCallback,
  useEffect,
  useMemo,
  useState,
} from "react";
import type { DiffLineAnchor } from "@/ui/source-text/line-anchors";
import { useDragging, useSelectionEnd } from "@/ui/source-text/use-selection-end";
import {
  type DiffLineKey,
  diffLineKeyType,
  lineSideMatches,
  linkedSelection,
  nextDiffLineKey,
  selectedDiffLineKeys,
} from "./diff-selection";

interface Selection {
  anchor: DiffLineKey;
  head: DiffLineKey;
  /** It follows the text that is marked in the browser, which then copies that itself. */
  ofText?: true;
}

const NONE: ReadonlySet<DiffLineKey> = new Set();

const keyOfRow = (row: HTMLElement | undefined, lineOrder: readonly DiffLineKey[]) =>
  lineOrder.find((key) => key === row?.dataset.lineKey);

/** The line in whose part something happened. */
function keyAt(target: EventTarget, part: string, lineOrder: readonly DiffLineKey[]) {
  const row = target instanceof Element && target.closest(part)?.closest<HTMLElement>("[data-line-key]");
  return row ? keyOfRow(row, lineOrder) : undefined;
}

/** The lines that the marked text touches. */
function markedRows(within: HTMLElement): HTMLElement[] {
  const marked = document.getSelection();
  const range = marked?.isCollapsed === false ? marked.getRangeAt(0) : undefined;
  if (!range?.intersectsNode(within)) return [];
  return rowsOf(within).filter((row) => range.intersectsNode(row));
}

const rowsOf = (within: HTMLElement) => [...within.querySelectorAll<HTMLElement>("[data-line-key]")];

/** The first line that nothing covers; its scroll margin says what may. */
function firstRowInView(within: HTMLElement): HTMLElement | undefined {
  const rows = rowsOf(within);
  const covered = Number.parseFloat(rows[0] ? getComputedStyle(rows[0]).scrollMarginTop : "") || 0;
  return rows.find((row) => row.getBoundingClientRect().top >= covered) ?? rows[0];
}

/**
 * The lines selected in one file's diff: by their numbers, by arrow keys, by marking text, or by the link that led here.
 * Rows carry
 * their key as `data-line-key`, what selects them is marked with `data-line-number`.
 */
export function useDiffSelection(
  card: RefObject<HTMLElement | null>,
  lineOrder: readonly DiffLineKey[],
  linked: DiffLineAnchor | undefined,
  /** Whether a comment is being written on lines of the file, and how to stop that: other lines were chosen. */
  writing: { isOpen: boolean; close: () => void },
) {
  const { isOpen: isWriting, close: stopWriting } = writing;
  /** Undefined until something was selected or cleared here: so long the link's lines are. */
  const [own, setOwn] = useState<Selection | null>();
  const [dragging, beginDragging] = useDragging();

  const ofLink = useMemo(() => (linked && linkedSelection(linked, lineOrder)) ?? null, [linked, lineOrder]);
  const selection: Selection | null = own === undefined ? ofLink : own;
  const selected = useMemo(
    () => (selection ? selectedDiffLineKeys(selection.anchor, selection.head, lineOrder) : NONE),
    [selection, lineOrder],
  );

  const isShown = lineOrder.length > 0;
  useEffect(() => {
    if (!isShown) return;
    const follow = () => {
      if (document.getSelection()?.isCollapsed !== false) {
        setOwn((now) => (now?.ofText ? null : now));
        return;
      }
      const rows = card.current ? markedRows(card.current) : [];
      const anchor = keyOfRow(rows[0], lineOrder);
      const head = keyOfRow(rows.at(-1), lineOrder);
      if (anchor && head) setOwn({ anchor, head, ofText: true });
    };
    document.addEventListener("selectionchange", follow);
    return () => document.removeEventListener("selectionchange", follow);
  }, [isShown, card, lineOrder]);

  const select = useCallback((key: DiffLineKey) => setOwn({ anchor: key, head: key }), []);
  const clear = useCallback(() => setOwn(null), []);
  const end = useCallback(
    (by: "escape" | "press") => {
      clear();
      if (by === "escape") stopWriting();
    },
    [clear, stopWriting],
  );
  useSelectionEnd(selection !== null, card, end);

  /** Moves the end of the selection, unless the line belongs to the other text. */
  const extendTo = (head: DiffLineKey) => {
    if (!selection || !lineSideMatches(diffLineKeyType(selection.anchor), diffLineKeyType(head))) return;
    setOwn({ anchor: selection.anchor, head });
  };
  const onMouseDown = (event: MouseEvent) => {
    const key = event.button === 0 ? keyAt(event.target, "[data-line-number]", lineOrder) : undefined;
    if (!key) return;
    event.preventDefault();
    if (event.shiftKey && selection) {
      extendTo(key);
    } else if (selected.size === 1 && selected.has(key) && !isWriting) {
      setOwn(null);
    } else {
      select(key);
      stopWriting();
      beginDragging();
    }
  };
  const onMouseOver = (event: MouseEvent) => {
    const key = dragging ? keyAt(event.target, "[data-line-key]", lineOrder) : undefined;
    if (key) extendTo(key);
  };

  /** Whoever clicked into the text scrolls by arrow keys. Later on the browser no longer tells how it was reached. */
  const [isReachedByKeyboard, setReachedByKeyboard] = useState(false);
  const onFocus = ({ target }: FocusEvent) => setReachedByKeyboard(target.matches(":focus-visible"));
  const focusedLine = (target: EventTarget) =>
    isReachedByKeyboard && target instanceof HTMLElement ? keyOfRow(target, lineOrder) : undefined;

  /** Arrow keys go from line to line; with Shift they take lines in. */
  const moveByKey = (event: KeyboardEvent<HTMLElement>) => {
    const step = event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : undefined;
    const { target, currentTarget } = event;
    const focused = focusedLine(target);
    if (!step || !isReachedByKeyboard || !(focused || target === currentTarget)) return;
    event.preventDefault();
    const grown = event.shiftKey && focused && selected.has(focused) ? selection?.anchor : undefined;
    const next = focused
      ? nextDiffLineKey(focused, step, lineOrder, grown)
      : keyOfRow(firstRowInView(currentTarget), lineOrder);
    if (!next) return;
    if (grown) extendTo(next);
    else {
      select(next);
      stopWriting();
    }
    rowsOf(currentTarget)
      .find((row) => row.dataset.lineKey === next)
      ?.focus();
  };

  return {
    selected,
    /** Copying is left to the browser. */
    followsText: selection?.ofText === true,
    handlers: { onMouseDown, onMouseOver, onFocus },
    isReachedByKeyboard,
    focusedLine,
    moveByKey,
    select,
    clear,
  };
}
