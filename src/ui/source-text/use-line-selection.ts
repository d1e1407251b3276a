import { type MouseEvent, type RefObject, useCallback, useEffect, useMemo, useState } from "react";
import { useLocation } from "react-router";
import { anchorNamesPath, codeLineAnchorId, parseCodeLineAnchor } from "./line-anchors";
import { useDragging, useSelectionEnd } from "./use-selection-end";

/** The selection reaches from the line where it began to the one where it ends, in either direction. */
type Selection = { anchor: number; focus: number };

/** Rows may still be under way when a link names one of them. */
const FRAMES_TO_WAIT = 61;

/** Brings the element into view once it is there; gives a function that ends the search. */
export function scrollToAnchor(id: string, onFound?: (element: HTMLElement) => void): () => void {
  let frames = 0;
  let frame = requestAnimationFrame(function look() {
    const element = document.getElementById(id);
    frames += 1;
    if (element) {
      element.scrollIntoView({ behavior: "smooth", block: "center" });
      onFound?.(element);
    } else if (frames < FRAMES_TO_WAIT) frame = requestAnimationFrame(look);
  });
  return () => cancelAnimationFrame(frame);
}

function linkedSelection(hash: string, filePath: string | undefined): Selection | null {
  if (filePath === undefined) return null;
  // Texts of a repository that were written for other sites name lines without their file.
  const [, first, last = first] = /^#L(\d+)(?:-L?(\d+))?$/.exec(hash) ?? [];
  if (first !== undefined) return { anchor: Number(first), focus: Number(last) };
  const linked = parseCodeLineAnchor(hash);
  if (!linked || linked.startLine === null) return null;
  return anchorNamesPath(linked, filePath) ? { anchor: linked.startLine, focus: linked.endLine } : null;
}

/** The lines of a file that the page's address names. Following the same link again gives another object. */
export function useLinkedLines(filePath: string | undefined): Selection | null {
  const { hash, key } = useLocation();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each visit counts, also of the same address
  return useMemo(() => linkedSelection(hash, filePath), [hash, key, filePath]);
}

/** The line that an element of the block belongs to. */
function lineAt(target: EventTarget, part: "[data-line]" | "[data-line-number]"): number | null {
  const row = target instanceof Element && target.closest(part)?.closest<HTMLElement>("[data-line]");
  return row ? Number(row.dataset.line) : null;
}

/**
 * Lines of a file, selected by their numbers or by the link that led here. Rows carry their number as `data-line`,
 * number cells are marked with `data-line-number`.
 */
export function useLineSelection(block: RefObject<HTMLElement | null>, filePath: string | undefined) {
  const linked = useLinkedLines(filePath);
  const [selection, setSelection] = useState(linked);
  const [dragging, beginDragging] = useDragging();

  useEffect(() => {
    if (!linked || filePath === undefined) return;
    setSelection(linked);
    return scrollToAnchor(codeLineAnchorId(filePath, linked.anchor));
  }, [linked, filePath]);

  const clear = useCallback(() => setSelection(null), []);
  useSelectionEnd(selection !== null, block, clear);

  const onMouseDown = (event: MouseEvent) => {
    const line = event.button === 0 ? lineAt(event.target, "[data-line-number]") : null;
    if (line === null) return;
    event.preventDefault();
    if (event.shiftKey && selection) {
      setSelection({ ...selection, focus: line });
    } else if (selection?.anchor === line && selection.focus === line) {
      setSelection(null);
    } else {
      setSelection({ anchor: line, focus: line });
      beginDragging();
    }
  };
  const onMouseOver = (event: MouseEvent) => {
    const line = dragging ? lineAt(event.target, "[data-line]") : null;
    if (line !== null) setSelection((now) => now && { ...now, focus: line });
  };

  return {
    /** The first and the last selected line. */
    range: selection && {
      first: Math.min(selection.anchor, selection.focus),
      last: Math.max(selection.anchor, selection.focus),
    },
    linkedLine: linked?.anchor,
    handlers: { onMouseDown, onMouseOver },
  };
}
