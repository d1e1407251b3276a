import { Observable, Subscription } from "rxjs";

/** Relays allow about twenty requests at a time on one connection, and live subscriptions need most of them. */
const READS_AT_ONCE = 5;
/** A relay that stays silent must not keep all other reads waiting. */
const LONGEST_TURN_MS = 10_000;

interface Turns {
  taken: number;
  waiting: Set<() => void>;
}

const turns = new Map<string, Turns>();

/** Starts the read of a relay when few enough others are running there. */
export function inTurn<T>(relayUrl: string, read: Observable<T>): Observable<T> {
  return new Observable((subscriber) => {
    const relay = turns.get(relayUrl) ?? { taken: 0, waiting: new Set() };
    turns.set(relayUrl, relay);

    const start = () => {
      relay.waiting.delete(start);
      relay.taken++;
      const turn = new Subscription(() => {
        clearTimeout(timer);
        relay.taken--;
        const [next] = relay.waiting;
        next?.();
      });
      const timer = setTimeout(() => turn.unsubscribe(), LONGEST_TURN_MS);
      subscriber.add(turn);
      subscriber.add(read.subscribe(subscriber));
    };
    subscriber.add(() => relay.waiting.delete(start));
    if (relay.taken < READS_AT_ONCE) start();
    else relay.waiting.add(start);
  });
}
