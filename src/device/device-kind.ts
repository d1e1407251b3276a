/**
 * Tells mobile devices by the user agent; where there is no navigator, both answers are false.
 */
const userAgent = () => (typeof navigator === "undefined" ? "" : navigator.userAgent);

export function isAndroid(): boolean {
  return /android/i.test(userAgent());
}

export function isMobileDevice(): boolean {
  return /android|iphone|ipad|ipod/i.test(userAgent());
}
