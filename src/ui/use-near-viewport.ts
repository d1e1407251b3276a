import { type RefCallback, useCallback, useState } from "react";

const arrivals = new WeakMap<Element, () => void>();
let observer: IntersectionObserver | undefined;

/** One observer for all rows: lists may have thousands of them. */
function watchArrival(element: Element, onArrival: () => void): () => void {
  observer ??= new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) if (isIntersecting) arrivals.get(target)?.();
    },
    { rootMargin: "200px" },
  );
  arrivals.set(element, onArrival);
  observer.observe(element);
  return () => {
    arrivals.delete(element);
    observer?.unobserve(element);
  };
}

/** Becomes true, for good, once the element has come near the visible part of the page. */
export function useNearViewport<T extends Element>(): { ref: RefCallback<T>; isNear: boolean } {
  const [isNear, setIsNear] = useState(false);
  const ref = useCallback(
    (element: T | null) => (element && !isNear ? watchArrival(element, () => setIsNear(true)) : undefined),
    [isNear],
  );
  return { ref, isNear };
}
