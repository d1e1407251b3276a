type Listener = (entry: IntersectionObserverEntry) => void;

/** By itself: made where the first element is known, it would keep that one, and its page, in memory for good. */
const makeObserver = (listeners: WeakMap<Element, Listener>, distance: number) =>
  new IntersectionObserver(
    (entries) => {
      for (const entry of entries) listeners.get(entry.target)?.(entry);
    },
    { rootMargin: `${distance}px` },
  );

/** Tells of elements that come this near to the window, or leave it this far behind. All of them share one observer. */
export function watchDistance(distance: number): (element: Element, listener: Listener) => () => void {
  const listeners = new WeakMap<Element, Listener>();
  let observer: IntersectionObserver | undefined;
  return (element, listener) => {
    observer ??= makeObserver(listeners, distance);
    listeners.set(element, listener);
    observer.observe(element);
    return () => {
      listeners.delete(element);
      observer?.unobserve(element);
    };
  };
}
