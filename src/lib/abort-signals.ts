/** What to fail with once the signal has aborted: its own reason when that is an error. */
function abortReason(signal: AbortSignal): Error {
  return signal.reason instanceof Error ? signal.reason : new DOMException("Aborted", "AbortError");
}

export function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw abortReason(signal);
}

/**
 * Lets one caller stop waiting for an operation that others may share: the operation itself goes on.
 */
export function raceWithAbort<T>(operation: Promise<T>, signal?: AbortSignal): Promise<T> {
  if (!signal) return operation;
  return new Promise((resolve, reject) => {
    const abort = () => reject(abortReason(signal));
    if (signal.aborted) abort();
    signal.addEventListener("abort", abort, { once: true });
    operation
      .then((value) => (signal.aborted ? abort() : resolve(value)), reject)
      .finally(() => signal.removeEventListener("abort", abort));
  });
}

/** Aborts the controller when the outer signal aborts; the returned function removes that link. */
export function linkAbortSignal(controller: AbortController, outer: AbortSignal | undefined): () => void {
  if (!outer) return () => {};
  const abort = () => controller.abort(outer.reason);
  if (outer.aborted) abort();
  else outer.addEventListener("abort", abort, { once: true });
  return () => outer.removeEventListener("abort", abort);
}

/** Aborts as soon as one of the signals does. */
export function anyAbortSignal(signals: readonly AbortSignal[]): AbortSignal {
  if ("any" in AbortSignal) return AbortSignal.any([...signals]);
  const controller = new AbortController(); // web views before 2023
  for (const signal of signals) linkAbortSignal(controller, signal);
  return controller.signal;
}

/** Aborts the controller once a host has sent nothing for so long. `heard` is to be called for whatever it sends. */
export function abortOnSilence(
  controller: AbortController,
  longestMs: number,
): { heard: () => void; end: () => void } {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = () => clearTimeout(timer);
  const heard = () => {
    end();
    timer = setTimeout(() => controller.abort(new Error("the host stopped answering")), longestMs);
  };
  heard();
  return { heard, end };
}
