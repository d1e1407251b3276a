import { type FocusEvent, useLayoutEffect, useRef } from "react";

const LABELLED = "button[aria-label]";
/** Buttons that do the same begin alike, and may go on with what their row holds: "Remove wss://…". */
const workOf = (button: Element) => button.getAttribute("aria-label")?.split(" ")[0];

/**
 * For a list whose rows leave it when one of their buttons is pressed. Whoever works by keyboard goes on with the same
 * button of the row that takes their place, and not at the top of the page. When no row is left, they go on with the
 * field that adds one, if the frame has it. The props belong on the list's frame.
 */
export function useKeptFocus() {
  const frame = useRef<HTMLDivElement>(null);
  const last = useRef<{ button: Element; position: number } | null>(null);

  const alike = (button: Element) =>
    [...(frame.current?.querySelectorAll<HTMLElement>(LABELLED) ?? [])].filter(
      (other) => workOf(other) === workOf(button),
    );

  useLayoutEffect(() => {
    if (!last.current || last.current.button.isConnected) return;
    const { button, position } = last.current;
    last.current = null;
    if (document.activeElement !== document.body) return;
    const others = alike(button);
    const field = frame.current?.querySelector<HTMLElement>("input");
    (others[position] ?? others.at(-1) ?? field ?? frame.current)?.focus();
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
