import { Observable, share } from "rxjs";

export interface AppResume {
  backgroundDurationMs: number;
}

/** Shorter absences leave the connections alone; Android cuts them much sooner than a desktop does. */
const ANDROID_THRESHOLD_MS = 3_000;
const THRESHOLD_MS = 30_000;

/** Tells that the app is back in the foreground after relays may have been cut off unnoticed. */
export const appResumeSignal: Observable<AppResume> = new Observable<AppResume>((subscriber) => {
  if (typeof document === "undefined") return;
  const threshold = /android/i.test(navigator.userAgent) ? ANDROID_THRESHOLD_MS : THRESHOLD_MS;
  let hiddenAt: number | undefined;
  const onChange = () => {
    if (document.visibilityState === "hidden") {
      hiddenAt = Date.now();
      return;
    }
    const backgroundDurationMs = hiddenAt === undefined ? 0 : Date.now() - hiddenAt;
    hiddenAt = undefined;
    if (backgroundDurationMs >= threshold) subscriber.next({ backgroundDurationMs });
  };
  document.addEventListener("visibilitychange", onChange);
  return () => document.removeEventListener("visibilitychange", onChange);
  // Listening goes on without subscribers, so that one who comes while the app is hidden learns of its return.
}).pipe(share({ resetOnRefCountZero: false }));
