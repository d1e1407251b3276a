import { Subject } from "rxjs";

// Items whose statuses are being looked up for the first time. Until somebody has told them, an item can be called
// neither open nor closed, and lists hold it back.

const read = new Set<string>();
const unread = new Set<string>();
const becameRead$ = new Subject<string>();

/** The id of each item whose statuses have become known. */
export const itemsRead$ = becameRead$.asObservable();

/** Its statuses have been looked up on this page. */
export function isItemRead(id: string): boolean {
  return read.has(id);
}

export function isItemUnread(id: string): boolean {
  return unread.has(id);
}

export function beginReadingItem(id: string): void {
  if (!read.has(id)) unread.add(id);
}

export function markItemsRead(ids: Iterable<string>): void {
  for (const id of ids) {
    read.add(id);
    if (unread.delete(id)) becameRead$.next(id);
  }
}
