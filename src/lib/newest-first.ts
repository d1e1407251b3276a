/** What the order of events rests on: the time in unix seconds, then the id. */
export interface Dated {
  id: string;
  created_at: number;
}

/** Whether `a` replaces `b`: the later one does and, at equal times, the one with the smaller id. */
export function isNewerEvent(a: Dated, b: Dated): boolean {
  return a.created_at > b.created_at || (a.created_at === b.created_at && a.id < b.id);
}

/** Sorts oldest first, so that the last element is the one that wins. */
export function compareEventsByTime(a: Dated, b: Dated): number {
  if (a.created_at !== b.created_at) return a.created_at - b.created_at;
  return a.id === b.id ? 0 : a.id > b.id ? -1 : 1;
}

export function newestEventOf<T extends Dated>(events: Iterable<T>): T | undefined {
  let newest: T | undefined;
  for (const event of events) if (!newest || isNewerEvent(event, newest)) newest = event;
  return newest;
}

type Authored = Dated & { pubkey: string };

/** The newest event of each author, or the record that wraps it, in the order in which the authors first appear. */
export function latestEventByPubkey<T extends Authored | { event: Authored }>(
  records: Iterable<T>,
): Map<string, T> {
  const eventOf = (record: T): Authored => ("event" in record ? record.event : record);
  const latest = new Map<string, T>();
  for (const record of records) {
    const event = eventOf(record);
    const known = latest.get(event.pubkey);
    if (!known || isNewerEvent(event, eventOf(known))) latest.set(event.pubkey, record);
  }
  return latest;
}

/**
 * The time stamp of an event that replaces another one. A rewrite within the same second, or after a write from
 * a device whose clock runs ahead, would otherwise lose against the version it replaces.
 */
export function replacementTime(previous: { created_at: number } | undefined, now = unixNow()): number {
  return previous ? Math.max(now, previous.created_at + 1) : now;
}

export function unixNow(): number {
  return Math.floor(Date.now() / 1000);
}

/** Clocks that are right are apart by some minutes at most. */
export const MOST_CLOCK_LEAD_SECONDS = 15 * 60;
/** Those that are wrong show another zone or day. */
const MOST_CLOCK_ERROR_SECONDS = 86_400;

/**
 * Whether an event claims a time that no clock shows yet. It must not count until then: nobody could overrule it with
 * an honest date.
 */
export function isDatedAhead({ created_at }: Pick<Dated, "created_at">, now = unixNow()): boolean {
  return created_at > now + MOST_CLOCK_LEAD_SECONDS;
}

/**
 * The same of those who work together. Where one of theirs lies hours ahead, either clock may be the wrong one, and each
 * of them can overrule it by dating theirs after it.
 */
export function isDatedBeyondError({ created_at }: Pick<Dated, "created_at">, now = unixNow()): boolean {
  return created_at > now + MOST_CLOCK_ERROR_SECONDS;
}
