/** Told whose private repositories nobody may see any more. */
type Forget = (pubkey: string) => void;

const memories: Forget[] = [];

/**
 * For everything that outlives a page and may hold something of private repositories. Where nobody can tell what of it
 * is private, all of it has to go.
 */
export function forgetWithAccess(forget: Forget): void {
  memories.push(forget);
}

/** Empties the memory of all that an account read from private repositories. */
export function forgetPrivateMemory(pubkey: string): void {
  for (const forget of memories) forget(pubkey);
}
