import { idleTime } from "./hand-back-thread";

// What people came for goes first. Each answer from outside takes the processor's time: whatever nobody waits for yet
// is asked for once the page stands.

/** A page may go on holding the place of something that never comes. */
const LONGEST_WAIT_MS = 2_000;

/** How many parts of the page stand for something that is being loaded. */
let placeholders = 0;
const waiting = new Set<() => void>();

async function tellOnceDrawn(): Promise<void> {
  await idleTime();
  if (placeholders > 0) return;
  for (const goOn of waiting) goOn();
  waiting.clear();
}

/** Every placeholder calls this when it comes, and what it gives when it goes. */
export function holdPlace(): () => void {
  placeholders += 1;
  return () => {
    placeholders -= 1;
    if (placeholders === 0) void tellOnceDrawn();
  };
}

/** Done at once when no part of the page is being loaded. Whoever asked first goes on first. */
export function pageDrawn(): Promise<void> {
  if (placeholders === 0 && waiting.size === 0) return Promise.resolve();
  return new Promise((resolve) => {
    waiting.add(resolve);
    setTimeout(resolve, LONGEST_WAIT_MS);
  });
}
