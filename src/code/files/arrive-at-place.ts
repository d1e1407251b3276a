import { createContext, type RefObject, useContext, useEffect, useLayoutEffect, useState } from "react";
import { useNavigationType } from "react-router";

/** Whether people have come to what is shown from another place of the code browser. */
export const HasMovedContext = createContext(false);

export function useHasMoved(place: string | undefined): boolean {
  const [last, setLast] = useState({ place, hasMoved: false });
  if (last.place !== place) setLast({ place, hasMoved: true });
  return last.hasMoved;
}

/**
 * Brings people to the box that shows where they have gone: its top is in view, however far down they were, and whoever
 * went by keyboard goes on from there, since the row that had the focus is gone. Without a place, the box stands beside
 * what they came for.
 */
export function useArrival(box: RefObject<HTMLElement | null>, place: string | undefined): void {
  const hasMoved = useContext(HasMovedContext);
  const isReturning = useNavigationType() === "POP";
  // biome-ignore lint/correctness/useExhaustiveDependencies: only on arrival
  useLayoutEffect(() => {
    if (place !== undefined && !isReturning && box.current) showTop(box.current);
  }, [place]);
  useEffect(() => {
    const isLost = hasMoved && document.activeElement === document.body;
    if (place !== undefined && isLost && box.current) takeFocus(box.current);
  }, [place, hasMoved, box]);
}

/** The scroll margin leaves room for the header of the page, and for the toolbar where that alone tells the place. */
function showTop(element: HTMLElement): void {
  const room = Number.parseFloat(getComputedStyle(element).scrollMarginTop);
  if (element.getBoundingClientRect().top < room) element.scrollIntoView();
}

/** Only while it has the focus can it be focused: else each press on it would draw a frame around it. */
function takeFocus(element: HTMLElement): void {
  element.tabIndex = -1;
  element.addEventListener("blur", () => element.removeAttribute("tabindex"), { once: true });
  element.focus({ preventScroll: true });
  const wasOpenedByKeyboard = element.matches(":focus-visible");
  if (!wasOpenedByKeyboard) element.blur();
}
