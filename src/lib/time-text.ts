import { type FormatDistanceOptions, formatDistance } from "date-fns/formatDistance";
import { isValid } from "date-fns/isValid";
import { isDatedAhead } from "./newest-first";

/** Unix seconds as a date; null without a time, which is also what 0 says, and beyond what a date can hold. */
export function dateOf(seconds: number | undefined): Date | null {
  const date = seconds ? new Date(seconds * 1000) : null;
  return isValid(date) ? date : null;
}

/**
 * How long ago something happened, in words; with `addSuffix`: "3 days ago". What is dated some minutes ahead of this
 * device's clock happened now, and not in the future.
 */
export function formatRelativeTime(
  seconds: number | undefined,
  options?: FormatDistanceOptions,
): string | null {
  const now = new Date();
  const date = dateOf(seconds);
  const isNow = date && seconds && date > now && !isDatedAhead({ created_at: seconds });
  return date && formatDistance(isNow ? now : date, now, options);
}

/** When something ends: "in 5 minutes". */
export function formatDeadline(seconds: number | undefined): string | null {
  const date = dateOf(seconds);
  return date && formatDistance(date, new Date(), { addSuffix: true });
}

/** The distance between two times in words: "3 days". */
export function formatTimeBetween(seconds: number, otherSeconds: number): string | null {
  const date = dateOf(seconds);
  const other = dateOf(otherSeconds);
  return date && other && formatDistance(date, other);
}

export function unixToIsoTimestamp(seconds: number): string | undefined {
  const date = new Date(seconds * 1000);
  return isValid(date) ? date.toISOString() : undefined;
}

const UNITS = [
  ["w", 7 * 24 * 3600],
  ["d", 24 * 3600],
  ["h", 3600],
  ["m", 60],
  ["s", 1],
] as const;

/** A length of time in its two largest units: "1d 1h", "3m". */
export function formatDuration(seconds: number | undefined): string | undefined {
  if (seconds === undefined || !Number.isFinite(seconds) || seconds < 0) return undefined;
  const whole = Math.round(seconds);
  const largest = UNITS.findIndex(([, size]) => whole >= size);
  if (largest === -1) return "0s";
  let rest = whole;
  const parts: string[] = [];
  for (const [name, size] of UNITS.slice(largest, largest + 2)) {
    const count = Math.floor(rest / size);
    rest -= count * size;
    if (count > 0) parts.push(`${count}${name}`);
  }
  return parts.join(" ");
}
