import { type RefObject, useEffect, useState } from "react";
import { useEscape } from "../use-escape";

/** Ends a selection when people press Escape or press anything outside of what holds it. */
export function useSelectionEnd(
  isSelected: boolean,
  holder: RefObject<HTMLElement | null>,
  onEnd: (by: "escape" | "press") => void,
): void {
  useEscape(isSelected, () => onEnd("escape"));
  useEffect(() => {
    if (!isSelected) return;
    const press = ({ target }: MouseEvent) => {
      if (!(target instanceof Node && holder.current?.contains(target))) onEnd("press");
    };
    document.addEventListener("mousedown", press);
    return () => document.removeEventListener("mousedown", press);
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
