import { asyncScheduler, type MonoTypeOperatorFunction, throttleTime } from "rxjs";

/** Events arrive one by one: what is made of all of them comes at once, and then at most so often. */
export function calmly<T>(intervalMs: number): MonoTypeOperatorFunction<T> {
  return throttleTime(intervalMs, asyncScheduler, { leading: true, trailing: true });
}
