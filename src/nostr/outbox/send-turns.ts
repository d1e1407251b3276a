import { Observable } from "rxjs";

interface RelayQueue {
  sending: number;
  waiting: Set<() => void>;
  /** Set while the relay is spared. */
  pause?: ReturnType<typeof setTimeout>;
}

const SENDS_AT_ONCE = 8;
const PAUSE_AFTER_RATE_LIMIT_MS = 3000;

/** Lets a few events at a time go to each relay: a queue sent off at once would only be refused as too much. */
export class RelayTurns {
  private readonly queues = new Map<string, RelayQueue>();

  /** Tells when it is the subscriber's turn; unsubscribing ends the turn. */
  take(url: string): Observable<void> {
    return new Observable((subscriber) => {
      const queue = this.queueOf(url);
      const start = () => {
        queue.waiting.delete(start);
        queue.sending++;
        subscriber.next();
      };
      queue.waiting.add(start);
      this.proceed(queue);
      return () => {
        if (!queue.waiting.delete(start)) queue.sending--;
        this.proceed(queue);
      };
    });
  }

  /** The relay said that this was too much. */
  pause(url: string): void {
    const queue = this.queueOf(url);
    clearTimeout(queue.pause);
    queue.pause = setTimeout(() => {
      queue.pause = undefined;
      this.proceed(queue);
    }, PAUSE_AFTER_RATE_LIMIT_MS);
  }

  private proceed(queue: RelayQueue): void {
    for (const start of queue.waiting) {
      if (queue.sending >= SENDS_AT_ONCE || queue.pause !== undefined) return;
      start();
    }
  }

  private queueOf(url: string): RelayQueue {
    const known = this.queues.get(url);
    if (known) return known;
    const queue: RelayQueue = { sending: 0, waiting: new Set() };
    this.queues.set(url, queue);
    return queue;
  }
}
