interface HistoryState {
  /** The router's name for the entry. */
  key?: string;
  privateKey?: string;
}

function currentState(): HistoryState {
  return globalThis.history?.state ?? {};
}

/**
 * The browser remembers the address of a private repository, and with it this mark. After a reload nothing else tells
 * the page that the name in its address must not be looked for in public.
 */
export function markHistoryEntryPrivate(key: string): void {
  window.history.replaceState({ ...currentState(), privateKey: key }, "");
}

export function isHistoryEntryPrivate(): boolean {
  const { key = "default", privateKey } = currentState();
  return privateKey === key;
}
