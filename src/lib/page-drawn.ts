import { idleTime } from "./hand-back-thread";

// What people came for goes first. Each answer from outside takes the processor's time: whatever nobody waits for yet
// is asked for once the page stands.

/** A page may go on holding the place of something that never comes. */
const LONGEST_WAIT_MS = 2_000;
/** What the page can do without, but may have to change for, waits only so long for `pageDrawn`. */
export const PAGE_GOES_FIRST_MS = 400;

/** How many parts of the page stand for something that is being loaded. */
let placeholders = 0;
/** Nothing was being loaded when the page last had a moment of rest. */
let isDrawn = true;
const waiting = new Set<() => void>();

async function tellOnceDrawn(): Promise<void> {
  await idleTime();
  if (placeholders > 0) return;
  isDrawn = true;
  for (const goOn of waiting) goOn();
  waiting.clear();
}

/** Every placeholder calls this when it comes, and what it gives when it goes. */
export function holdPlace(): () => void {
  placeholders += 1;
  isDrawn = false;
  return () => {
    placeholders -= 1;
    if (placeholders === 0) void tellOnceDrawn();
  };
}

/** Done at once when no part of the page is being loaded. Whoever asked first goes on first. */
export function pageDrawn(): Promise<void> {
  if (isDrawn) return Promise.resolve();
  return new Promise((resolve) => {
    waiting.add(resolve);
    setTimeout(resolve, LONGEST_WAIT_MS);
  });
}
