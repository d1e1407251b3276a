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
 * service in it must not meet the key of the next account. Returns what ends that.
 */
export function keepHistoryEntryPrivate(key: string, reader: string): () => void {
  const mark = () => window.history.replaceState({ ...currentState(), private: { key, reader } }, "");
  mark();
  const { pathname } = window.location;
  // Links within a text are followed by the browser itself, which notes nothing beside the address.
  const markAgain = () => window.location.pathname === pathname && mark();
  window.addEventListener("popstate", markAgain);
  return () => window.removeEventListener("popstate", markAgain);
}

/** Who read a private repository at this place in the browser's history; nobody, as far as is known, elsewhere. */
export function readerOfHistoryEntry(): string | undefined {
  const { key = "default", private: mark } = currentState();
  return mark?.key === key ? mark.reader : undefined;
}
