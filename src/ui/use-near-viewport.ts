import { type RefCallback, useCallback, useState } from "react";
import { watchDistance } from "./shared-intersections";

/** What is near, and hasn't been told yet. */
const arrivals = new Map<Element, () => void>();
/** Whoever scrolls quickly comes near thirty rows at once, and would wait for all of them to be drawn. */
const MOST_ARRIVALS_PER_FRAME = 8;
let isTelling = false;

function tellArrivals(): void {
  for (const [element, tell] of [...arrivals].slice(0, MOST_ARRIVALS_PER_FRAME)) {
    arrivals.delete(element);
    tell();
  }
  isTelling = arrivals.size > 0;
  if (isTelling) requestAnimationFrame(tellArrivals);
}

/** Calls it whenever the element has come this near to the visible part of the page. */
export function watchArrival(element: Element, distance: number, onArrival: () => void): () => void {
  const unwatch = watchDistance(element, distance, ({ isIntersecting }) => {
    arrivals.delete(element); // people may have passed it by
    if (isIntersecting) arrivals.set(element, onArrival);
    if (isTelling || arrivals.size === 0) return;
    isTelling = true;
    queueMicrotask(tellArrivals); // by then all is there that has come near at once
  });
  return () => {
    arrivals.delete(element);
    unwatch();
  };
}

/** Becomes true, for good, once the element has come near the visible part of the page. */
export function useNearViewport<T extends Element>(): { ref: RefCallback<T>; isNear: boolean } {
  const [isNear, setIsNear] = useState(false);
  const ref = useCallback(
    (element: T | null) =>
      element && !isNear ? watchArrival(element, 200, () => setIsNear(true)) : undefined,
    [isNear],
  );
  return { ref, isNear };
}
