interface HistoryState {
  /** The router's name for the entry. */
  key?: string;
  private?: { key: string; reader: string };
}

function currentState(): HistoryState {
  return globalThis.history?.state ?? {};
}

/**
 * Notes beside the address of a private repository, which the browser remembers anyway, who reads it there. After a
 * reload nothing else tells the page that the name in its address must not be looked for in public, nor that the
 * service in it must not meet the key of the next account.
 */
export function markHistoryEntryPrivate(key: string, reader: string): void {
  window.history.replaceState({ ...currentState(), private: { key, reader } }, "");
}

/** Who read a private repository at this place in the browser's history; nobody, as far as is known, elsewhere. */
export function readerOfHistoryEntry(): string | undefined {
  const { key = "default", private: mark } = currentState();
  return mark?.key === key ? mark.reader : undefined;
}
