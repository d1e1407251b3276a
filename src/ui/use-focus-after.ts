import { type RefObject, useLayoutEffect, useRef } from "react";

/**
 * For the button that stays when what had the focus is gone, once `state` has changed: whoever works by keyboard goes on
 * from there, and not at the top of the page.
 */
export function useFocusAfter(state: boolean): RefObject<HTMLButtonElement | null> {
  const button = useRef<HTMLButtonElement>(null);
  const drawn = useRef<boolean>(undefined); // a page that opens takes the focus nowhere
  useLayoutEffect(() => {
    const isChanged = drawn.current === !state;
    drawn.current = state;
    if (isChanged && document.activeElement === document.body) button.current?.focus({ preventScroll: true });
  }, [state]);
  return button;
}
