import { format } from "date-fns/format";
import { isValid } from "date-fns/isValid";
import { dateOf } from "./time-text";

// Apart from the other texts for times: spelling out dates takes code that the front page does without.

/** The time in a pattern of date-fns. Tooltips use "PPpp": the local date and time in full. */
export function formatUnixTime(seconds: number | undefined, pattern: string): string | null {
  const date = dateOf(seconds);
  return date && format(date, pattern);
}

/** The local time as the value of an `<input type="datetime-local">`; the empty text when it is no date. */
export function localDateTimeInputValue(seconds: number): string {
  const date = new Date(seconds * 1000);
  return isValid(date) ? format(date, "yyyy-MM-dd'T'HH:mm") : "";
}
