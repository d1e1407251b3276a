import { createContext, type RefObject, useContext, useEffect, useState } from "react";

/** Whether people have come to what is shown from another place of the code browser. */
export const HasMovedContext = createContext(false);

export function useHasMoved(place: string | undefined): boolean {
  const [last, setLast] = useState({ place, hasMoved: false });
  if (last.place !== place) setLast({ place, hasMoved: true });
  return last.hasMoved;
}

/**
 * Whoever opens a folder or a file by keyboard goes on from there: the row that had the focus is gone. Without a place
 * the box never takes the focus.
 */
export function useFocusAfterMove(box: RefObject<HTMLElement | null>, place: string | undefined): void {
  const hasMoved = useContext(HasMovedContext);
  useEffect(() => {
    const isLost = hasMoved && document.activeElement === document.body;
    if (place !== undefined && isLost && box.current) takeFocus(box.current);
  }, [place, hasMoved, box]);
}

/** Only while it has the focus can it be focused: else each press on it would draw a frame around it. */
function takeFocus(element: HTMLElement): void {
  element.tabIndex = -1;
  element.addEventListener("blur", () => element.removeAttribute("tabindex"), { once: true });
  element.focus({ preventScroll: true });
  const wasOpenedByKeyboard = element.matches(":focus-visible");
  if (!wasOpenedByKeyboard) element.blur();
}
