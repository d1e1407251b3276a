import { Observable, type OperatorFunction } from "rxjs";

/**
 * Does long work for the newest value, one piece after another. Values that are outdated before their turn are left
 * out; the last one never is.
 */
export function latestInTurn<Value, Result>(
  work: (value: Value, signal: AbortSignal) => Promise<Result>,
): OperatorFunction<Value, Result> {
  return (source) =>
    new Observable((subscriber) => {
      const end = new AbortController();
      let waiting: { value: Value } | undefined;
      let isWorking = false;
      const workOff = async () => {
        isWorking = true;
        try {
          for (let next = waiting; next && !subscriber.closed; next = waiting) {
            waiting = undefined;
            subscriber.next(await work(next.value, end.signal));
          }
        } catch (error) {
          subscriber.error(error);
        }
        isWorking = false;
      };
      subscriber.add(() => end.abort());
      subscriber.add(
        source.subscribe({
          next(value) {
            waiting = { value };
            if (!isWorking) void workOff();
          },
          error: (error) => subscriber.error(error),
        }),
      );
    });
}
