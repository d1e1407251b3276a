import { type RefObject, useEffect, useRef, useState } from "react";

/** Whether the element's content is wider than the element: then the keyboard must reach it to scroll it. */
export function useScrollsSideways<T extends HTMLElement>(): { ref: RefObject<T | null>; scrolls: boolean } {
  const ref = useRef<T>(null);
  const [scrolls, setScrolls] = useState(false);
  useEffect(() => {
    const element = ref.current;
    if (!element) return;
    const observer = new ResizeObserver(() => setScrolls(element.scrollWidth > element.clientWidth));
    for (const part of [element, ...element.children]) observer.observe(part);
    return () => observer.disconnect();
  }, []);
  return { ref, scrolls };
}
