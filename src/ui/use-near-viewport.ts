import { type RefCallback, useCallback, useState } from "react";

const arrivals = new WeakMap<Element, () => void>();
let observer: IntersectionObserver | undefined;

/** Near, and not told yet. */
const waiting = new Set<Element>();
/** Whoever scrolls quickly comes near thirty rows at once, and would wait for all of them to be drawn. */
const MOST_ARRIVALS_PER_FRAME = 8;
let nextTurn: number | undefined;

function tellArrivals(): void {
  for (const element of [...waiting].slice(0, MOST_ARRIVALS_PER_FRAME)) {
    waiting.delete(element);
    arrivals.get(element)?.();
  }
  nextTurn = waiting.size > 0 ? requestAnimationFrame(tellArrivals) : undefined;
}

/** By itself: made where the first element is known, it would keep that one, and its page, in memory for good. */
const makeObserver = () =>
  new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) {
        if (isIntersecting) waiting.add(target);
        else waiting.delete(target); // people have passed it by
      }
      if (nextTurn === undefined) tellArrivals();
    },
    { rootMargin: "200px" },
  );

/** One observer for all rows: lists may have thousands of them. */
function watchArrival(element: Element, onArrival: () => void): () => void {
  observer ??= makeObserver();
  arrivals.set(element, onArrival);
  observer.observe(element);
  return () => {
    arrivals.delete(element);
    waiting.delete(element);
    observer?.unobserve(element);
  };
}

function isInWindow(element: Element): boolean {
  const { top, bottom } = element.getBoundingClientRect();
  return bottom > 0 && top < window.innerHeight;
}

/**
 * Becomes true, for good, once the element has come near the visible part of the page. With `atOnce` an element that is
 * there from the start counts before the page is painted.
 */
export function useNearViewport<T extends Element>({
  atOnce = false,
} = {}): {
  ref: RefCallback<T>;
  isNear: boolean;
} {
  const [isNear, setIsNear] = useState(false);
  const ref = useCallback(
    (element: T | null) => {
      if (!element || isNear) return undefined;
      if (!atOnce || !isInWindow(element)) return watchArrival(element, () => setIsNear(true));
      setIsNear(true);
      return undefined;
    },
    [isNear, atOnce],
  );
  return { ref, isNear };
}
