import { Observable, type Subscriber, type Subscription } from "rxjs";

/**
 * Splits one stream among many listeners, each of whom hears only the values with its key. The stream runs while
 * anyone listens. Unlike a filter for each listener, this costs the same however many there are.
 */
export function routeByKey<T>(source: Observable<T>, keysOf: (value: T) => Iterable<string>) {
  const listeners = new Map<string, Set<Subscriber<T>>>();
  let running: Subscription | undefined;

  function tellAll(tell: (listener: Subscriber<T>) => void) {
    for (const listener of [...listeners.values()].flatMap((group) => [...group])) tell(listener);
  }

  return (key: string): Observable<T> =>
    new Observable((subscriber) => {
      const group = listeners.get(key) ?? new Set();
      listeners.set(key, group.add(subscriber));
      running ??= source.subscribe({
        next(value) {
          for (const key of new Set(keysOf(value))) {
            for (const listener of [...(listeners.get(key) ?? [])]) listener.next(value);
          }
        },
        error: (error) => tellAll((listener) => listener.error(error)),
        complete: () => tellAll((listener) => listener.complete()),
      });
      return () => {
        group.delete(subscriber);
        if (group.size === 0) listeners.delete(key);
        if (listeners.size === 0) running?.unsubscribe();
      };
    });
}
