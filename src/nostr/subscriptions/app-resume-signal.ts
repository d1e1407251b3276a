import { filter, Observable, share } from "rxjs";

export interface AppResume {
  backgroundDurationMs: number;
}

const PULSE_MS = 10_000;
/** A busy page may miss a pulse or two as well. */
const SHORTEST_SLEEP_MS = 30_000;

const returns: Observable<AppResume> = new Observable<AppResume>((subscriber) => {
  if (typeof document === "undefined") return;
  let hiddenAt: number | undefined;
  let lastPulse = Date.now();
  // A device may go to sleep without hiding the page.
  const pulse = setInterval(() => {
    const sleptMs = Date.now() - lastPulse - PULSE_MS;
    lastPulse = Date.now();
    if (document.visibilityState === "visible" && sleptMs >= SHORTEST_SLEEP_MS)
      subscriber.next({ backgroundDurationMs: sleptMs });
  }, PULSE_MS);
  const onChange = () => {
    const now = Date.now();
    lastPulse = now; // hidden pages have few
    if (document.visibilityState === "hidden") {
      hiddenAt = now;
    } else if (hiddenAt !== undefined) {
      subscriber.next({ backgroundDurationMs: now - hiddenAt });
      hiddenAt = undefined;
    }
  };
  document.addEventListener("visibilitychange", onChange);
  return () => {
    clearInterval(pulse);
    document.removeEventListener("visibilitychange", onChange);
  };
  // Listening goes on without subscribers, so that one who comes while the app is hidden learns of its return.
}).pipe(share({ resetOnRefCountZero: false }));

/** Tells that the app is back in the foreground after at least this long. */
export function appResumes(thresholdMs: number): Observable<AppResume> {
  return returns.pipe(filter(({ backgroundDurationMs }) => backgroundDurationMs >= thresholdMs));
}

const isAndroid = typeof navigator !== "undefined" && /android/i.test(navigator.userAgent);

/** Tells of absences after which relays may have been cut off unnoticed; Android does that much sooner. */
export const appResumeSignal: Observable<AppResume> = appResumes(isAndroid ? 3_000 : 30_000);
