import { type RefObject, useEffect, useRef } from "react";

/**
 * For the element that stands below a list: asks for more as it comes near the screen, unless there is nothing to ask
 * for. An element that stays in view says so once, so a list that has grown needs another one, by its key.
 */
export function useNearEnd<Element extends HTMLElement>(
  onNear: (() => void) | undefined,
  rootMargin = "200px",
): RefObject<Element | null> {
  const end = useRef<Element>(null);
  useEffect(() => {
    if (!onNear || !end.current) return;
    // A busy page is told of several moments at once: only the last one still counts.
    const observer = new IntersectionObserver((moments) => moments.at(-1)?.isIntersecting && onNear(), {
      rootMargin,
    });
    observer.observe(end.current);
    return () => observer.disconnect();
  }, [onNear, rootMargin]);
  return end;
}
