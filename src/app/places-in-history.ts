/** A page that hasn't grown for that long is as long as it gets. */
const LONGEST_WAIT_MS = 10_000;
/** Until more comes above the place: lists are drawn a few entries at a time. */
const LONGEST_PAUSE_MS = 1000;

const PLACES_KEY = "left-at";

/** How far down people were on each page of this window's history. */
const places = new Map<string, number>();
/** Where somebody is being led back to. Until they are there, the page scrolls on its own account. */
let awaited: number | undefined;
let isOver = new AbortController();

/** Tells the entries of the history apart. The router names all but the first of each document. */
const historyEntry = (): string => String(window.history.state?.key);

/** Browsers forget what the history is told while a page goes. */
function keepPlaces(): void {
  try {
    sessionStorage.setItem(PLACES_KEY, JSON.stringify([...places]));
  } catch {} // storage may be blocked
}

function readKeptPlaces(): void {
  try {
    const kept: unknown = JSON.parse(sessionStorage.getItem(PLACES_KEY) ?? "[]");
    if (!Array.isArray(kept)) return;
    for (const [entry, place] of kept) places.set(String(entry), Number(place));
  } catch {}
}

/** To be called on each new page as well: who never scrolls there was at its top. */
export function notePlace(): void {
  if (awaited === undefined) places.set(historyEntry(), Math.round(window.scrollY));
}

/** From now on people find back to where they were. */
export function rememberPlaces(): void {
  readKeptPlaces();
  if (!window.history.state) window.history.replaceState({ key: String(Math.random()) }, "");
  const awaitPlace = () => {
    isOver.abort();
    awaited = places.get(historyEntry()) ?? 0;
  };
  window.addEventListener("scroll", notePlace, { passive: true });
  window.addEventListener("popstate", awaitPlace, { capture: true }); // before the page changes
  window.addEventListener("pagehide", keepPlaces);
  awaitPlace(); // for a reload, or the way back from another site
}

/**
 * Browsers go back to a place as soon as the page changes, when it is often short still. This leads there once it is long
 * enough, and again while more comes above, unless people are about something else by then.
 */
export function returnToPlace(): void {
  const place = awaited;
  if (!place || window.location.hash !== "") {
    awaited = undefined;
    return;
  }
  isOver = new AbortController();
  const { signal } = isOver;
  const leave = () => isOver.abort();
  let end = setTimeout(leave, LONGEST_WAIT_MS);
  const growth = new ResizeObserver(() => {
    const isThere = document.documentElement.scrollHeight >= place + window.innerHeight;
    if (isThere) window.scrollTo(0, place);
    clearTimeout(end);
    end = setTimeout(leave, isThere ? LONGEST_PAUSE_MS : LONGEST_WAIT_MS);
  });
  signal.addEventListener("abort", () => {
    growth.disconnect();
    clearTimeout(end);
    awaited = undefined;
  });
  for (const act of ["wheel", "pointerdown", "keydown"])
    window.addEventListener(act, leave, { signal, passive: true });
  growth.observe(document.body);
}
