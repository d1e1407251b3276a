import { type RefObject, useLayoutEffect, useRef } from "react";

/**
 * For the button that stays when what had the focus is gone, once `state` has changed: whoever works by keyboard goes on
 * from there, and not at the top of the page.
 */
export function useFocusAfter(state: unknown): RefObject<HTMLButtonElement | null> {
  const button = useRef<HTMLButtonElement>(null);
  const last = useRef(state);
  useLayoutEffect(() => {
    if (last.current === state) return;
    last.current = state;
    if (document.activeElement === document.body) button.current?.focus({ preventScroll: true });
  }, [state]);
  return button;
}
