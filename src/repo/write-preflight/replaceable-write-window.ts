import { BehaviorSubject, type Observable } from "rxjs";

/**
 * Open while a new state or announcement of the repository is being written. Meanwhile the subscriptions on which the
 * write relies don't restart.
 */
export interface ReplaceableWriteWindow {
  /** A new value with each hold and each release. */
  readonly changes$: Observable<number>;
  isHeld(): boolean;
  /** Returns what releases this hold; a second call of it does nothing. */
  hold(): () => void;
}

export function createReplaceableWriteWindow(): ReplaceableWriteWindow {
  const changes$ = new BehaviorSubject(0);
  const holds = new Set<symbol>();
  const changed = () => changes$.next(changes$.value + 1);
  return {
    changes$,
    isHeld: () => holds.size > 0,
    hold() {
      const held = Symbol();
      holds.add(held);
      changed();
      return () => {
        if (holds.delete(held)) changed();
      };
    },
  };
}
