import { Observable, type OperatorFunction } from "rxjs";

/**
 * Gathers values into lists. A list is given on when its first value has waited that long, or at once when it holds
 * `size` values.
 */
export function gather<T>(waitMs: number, size: number): OperatorFunction<T, T[]> {
  return (source) =>
    new Observable((subscriber) => {
      let values: T[] = [];
      let timer: ReturnType<typeof setTimeout> | undefined;
      const giveOn = () => {
        clearTimeout(timer);
        timer = undefined;
        const gathered = values;
        values = [];
        if (gathered.length > 0) subscriber.next(gathered);
      };
      subscriber.add(() => clearTimeout(timer));
      subscriber.add(
        source.subscribe({
          next(value) {
            values.push(value);
            if (values.length >= size) giveOn();
            else timer ??= setTimeout(giveOn, waitMs);
          },
          error: (error) => subscriber.error(error),
          complete() {
            giveOn();
            subscriber.complete();
          },
        }),
      );
    });
}
