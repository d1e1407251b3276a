import { type FocusEvent, useLayoutEffect, useRef } from "react";

const LABELLED = "button[aria-label]";
const labelOf = (element: Element) => element.getAttribute("aria-label");

/**
 * For a list whose rows leave it when one of their buttons is pressed. Whoever works by keyboard goes on with the same
 * button of the row that takes their place, and not at the top of the page. The props belong on the list's frame.
 */
export function useKeptFocus() {
  const frame = useRef<HTMLDivElement>(null);
  const last = useRef<{ button: Element; position: number } | null>(null);

  const alike = (button: Element) =>
    [...(frame.current?.querySelectorAll<HTMLElement>(LABELLED) ?? [])].filter(
      (other) => labelOf(other) === labelOf(button),
    );

  useLayoutEffect(() => {
    if (!last.current || last.current.button.isConnected) return;
    const { button, position } = last.current;
    last.current = null;
    if (document.activeElement !== document.body) return;
    const others = alike(button);
    (others[position] ?? others.at(-1) ?? frame.current)?.focus();
  });

  return {
    ref: frame,
    tabIndex: -1,
    onFocus({ target }: FocusEvent) {
      last.current = target.matches(LABELLED)
        ? { button: target, position: alike(target).indexOf(target as HTMLElement) }
        : null;
    },
  };
}
