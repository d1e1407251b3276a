type Listener = (entry: IntersectionObserverEntry) => void;

interface Watch {
  observer: IntersectionObserver;
  listeners: WeakMap<Element, Listener>;
}

const watches = new Map<number, Watch>();

/** By itself: made where the first element is known, it would keep that one, and its page, in memory for good. */
function beginWatch(distance: number): Watch {
  const listeners = new WeakMap<Element, Listener>();
  const observer = new IntersectionObserver(
    (entries) => {
      for (const entry of entries) listeners.get(entry.target)?.(entry);
    },
    { rootMargin: `${distance}px` },
  );
  const watch = { observer, listeners };
  watches.set(distance, watch);
  return watch;
}

/**
 * Tells when the element comes this near to the window, or leaves it this far behind. One observer is enough for each
 * distance: lists may have thousands of rows.
 */
export function watchDistance(element: Element, distance: number, listener: Listener): () => void {
  const { observer, listeners } = watches.get(distance) ?? beginWatch(distance);
  listeners.set(element, listener);
  observer.observe(element);
  return () => {
    listeners.delete(element);
    observer.unobserve(element);
  };
}
