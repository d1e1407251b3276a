import { Subject } from "rxjs";

// Items whose statuses are being looked up for the first time. Until somebody has told them, an item can be called
// neither open nor closed, and lists hold it back.

const begun = new Set<string>();
const unread = new Set<string>();
const read$ = new Subject<string>();

/** The id of each item whose statuses have become known. */
export const itemsRead$ = read$.asObservable();

export function isItemUnread(id: string): boolean {
  return unread.has(id);
}

export function beginReadingItem(id: string): void {
  if (begun.has(id)) return;
  begun.add(id);
  unread.add(id);
}

export function markItemsRead(ids: Iterable<string>): void {
  for (const id of ids) if (unread.delete(id)) read$.next(id);
}
