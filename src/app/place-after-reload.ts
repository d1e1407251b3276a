/** By then the page is as long as it gets. */
const LONGEST_WAIT_MS = 10_000;

const PLACE_KEY = "left-at";

/** Tells the entries of this window's history apart; the router numbers them. Undefined for one that is new. */
const historyEntry = (): unknown => window.history.state?.idx;

/** Browsers forget what the history is told while a page goes. */
function keepPlace(): void {
  try {
    sessionStorage.setItem(PLACE_KEY, `${historyEntry()} ${Math.round(window.scrollY)}`);
  } catch {} // storage may be blocked
}

/** How far down people were when this page went; 0 for who is new here. */
function keptPlace(): number {
  try {
    const [entry, place] = sessionStorage.getItem(PLACE_KEY)?.split(" ") ?? [];
    return entry === String(historyEntry()) ? Number(place) : 0;
  } catch {
    return 0;
  }
}

/**
 * A page begins empty, so after a reload, or the way back from another site, the browser finds nothing to scroll to. This
 * leads back as soon as the page is long enough, unless people are about something else by then.
 */
export function returnToPlaceAfterReload(): void {
  window.addEventListener("pagehide", keepPlace);
  const place = keptPlace();
  if (place === 0 || window.location.hash !== "") return;
  const isOver = new AbortController();
  const growth = new ResizeObserver(() => {
    if (document.documentElement.scrollHeight < place + window.innerHeight) return;
    window.scrollTo(0, place);
    isOver.abort();
  });
  isOver.signal.addEventListener("abort", () => growth.disconnect());
  for (const act of ["wheel", "pointerdown", "keydown", "popstate"])
    window.addEventListener(act, () => isOver.abort(), { signal: isOver.signal, passive: true });
  setTimeout(() => isOver.abort(), LONGEST_WAIT_MS);
  growth.observe(document.body);
}
