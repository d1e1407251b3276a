import { filter, Observable, share } from "rxjs";

export interface AppResume {
  backgroundDurationMs: number;
}

const visibilityReturns: Observable<AppResume> = new Observable<AppResume>((subscriber) => {
  if (typeof document === "undefined") return;
  let hiddenAt: number | undefined;
  const onChange = () => {
    if (document.visibilityState === "hidden") {
      hiddenAt = Date.now();
    } else if (hiddenAt !== undefined) {
      subscriber.next({ backgroundDurationMs: Date.now() - hiddenAt });
      hiddenAt = undefined;
    }
  };
  document.addEventListener("visibilitychange", onChange);
  return () => document.removeEventListener("visibilitychange", onChange);
  // Listening goes on without subscribers, so that one who comes while the app is hidden learns of its return.
}).pipe(share({ resetOnRefCountZero: false }));

/** Tells that the app is back in the foreground after at least this long. */
export function appResumes(thresholdMs: number): Observable<AppResume> {
  return visibilityReturns.pipe(filter(({ backgroundDurationMs }) => backgroundDurationMs >= thresholdMs));
}

const isAndroid = typeof navigator !== "undefined" && /android/i.test(navigator.userAgent);

/** Tells of absences after which relays may have been cut off unnoticed; Android does that much sooner. */
export const appResumeSignal: Observable<AppResume> = appResumes(isAndroid ? 3_000 : 30_000);
