import type { NostrEvent } from "applesauce-core/helpers/event";

/** Reads the valid ones among events. Screens do that with every change: each event is read once. */
export function recordReader<Record>(
  isValid: (event: NostrEvent) => boolean,
  Record: new (event: NostrEvent) => Record,
): (events: Iterable<NostrEvent>) => Record[] {
  const known = new WeakMap<NostrEvent, Record | "invalid">();
  return (events) => {
    const records: Record[] = [];
    for (const event of events) {
      const record = known.get(event) ?? (isValid(event) ? new Record(event) : "invalid");
      known.set(event, record);
      if (record !== "invalid") records.push(record);
    }
    return records;
  };
}
