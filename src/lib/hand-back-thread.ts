import { throwIfAborted } from "./abort-signals";

/**
 * Lets the page draw and answer its user before a long piece of work goes on. A timer would do the same, but
 * browsers stretch nested timers to 4 ms, and to a second in tabs that nobody looks at.
 */
export function handBackThread(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}

/** How long work in slices holds the thread at a time; a frame lasts 16 ms. */
const SLICE_MS = 12;

/** Does work that yields between its steps, and hands back the thread whenever a slice of time is over. */
export async function workInSlices<Result>(
  steps: Generator<void, Result>,
  signal?: AbortSignal,
): Promise<Result> {
  let sliceEnd = performance.now() + SLICE_MS;
  for (let step = steps.next(); ; step = steps.next()) {
    if (step.done) return step.value;
    if (performance.now() < sliceEnd) continue;
    await handBackThread();
    throwIfAborted(signal);
    sliceEnd = performance.now() + SLICE_MS;
  }
}

const waiting = new Set<() => void>();
/** Since some work was begun until the page has had its turn. */
let sliceEnd: number | undefined;
let isWorking = false;

function workOff(): void {
  if (isWorking) return; // whoever is at it comes to the new piece as well
  isWorking = true;
  try {
    for (const work of waiting) {
      if (performance.now() >= (sliceEnd ?? 0)) break;
      waiting.delete(work);
      work();
    }
  } finally {
    isWorking = false;
  }
}

async function takeTurn(): Promise<void> {
  sliceEnd = performance.now() + SLICE_MS;
  try {
    workOff();
  } finally {
    await handBackThread();
    sliceEnd = undefined;
    if (waiting.size > 0) void takeTurn();
  }
}

/**
 * Does a small piece of work, at once if it can. When hundreds of them come up together, the page gets its turn in
 * between.
 */
export function workInTurn(work: () => void): void {
  waiting.add(work);
  if (sliceEnd === undefined) void takeTurn();
  else workOff();
}

/** Waits until the page has nothing better to do, but not for ever. */
export function idleTime(): Promise<void> {
  return new Promise((resolve) => {
    if ("requestIdleCallback" in globalThis) requestIdleCallback(() => resolve(), { timeout: 2000 });
    else setTimeout(resolve, 0);
  });
}
