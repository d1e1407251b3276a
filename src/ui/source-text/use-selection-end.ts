import { type RefObject, useEffect, useState } from "react";

/** Ends a selection when people press Escape or press anything outside of what holds it. */
export function useSelectionEnd(
  isSelected: boolean,
  holder: RefObject<HTMLElement | null>,
  onEnd: (by: "escape" | "press") => void,
): void {
  useEffect(() => {
    if (!isSelected) return;
    const leaving = new AbortController();
    document.addEventListener(
      "mousedown",
      ({ target }) => {
        if (!(target instanceof Node && holder.current?.contains(target))) onEnd("press");
      },
      leaving,
    );
    document.addEventListener(
      "keydown",
      // A dialog or a list that it closes has taken the key.
      ({ key, defaultPrevented }) => key === "Escape" && !defaultPrevented && onEnd("escape"),
      leaving,
    );
    return () => leaving.abort();
  }, [isSelected, holder, onEnd]);
}

/** Whether the mouse is being dragged; it ends wherever the button is let go. */
export function useDragging(): [dragging: boolean, begin: () => void] {
  const [dragging, setDragging] = useState(false);
  useEffect(() => {
    if (!dragging) return;
    const end = () => setDragging(false);
    document.addEventListener("mouseup", end);
    return () => document.removeEventListener("mouseup", end);
  }, [dragging]);
  return [dragging, () => setDragging(true)];
}
