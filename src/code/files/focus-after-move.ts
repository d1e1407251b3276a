import { createContext, type RefObject, useContext, useEffect, useState } from "react";

/** Whether people have come to what is shown from another place of the code browser. */
export const HasMovedContext = createContext(false);

export function useHasMoved(place: string | undefined): boolean {
  const [last, setLast] = useState({ place, hasMoved: false });
  if (last.place !== place) setLast({ place, hasMoved: true });
  return last.hasMoved;
}

/**
 * Whoever opens a folder or a file by keyboard goes on from there: the row that had the focus is gone. Give the box
 * `tabIndex={-1}`. Without a place it never takes the focus.
 */
export function useFocusAfterMove(box: RefObject<HTMLElement | null>, place: string | undefined): void {
  const hasMoved = useContext(HasMovedContext);
  useEffect(() => {
    const isLost = hasMoved && document.activeElement === document.body;
    if (place !== undefined && isLost) box.current?.focus({ preventScroll: true });
  }, [place, hasMoved, box]);
}
