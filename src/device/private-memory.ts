/** Gets a question that tells whether an access scope was that of the account whose private access ends. */
type Forget = (isTheirs: (scope: string) => boolean) => void;

const memories: Forget[] = [];

/**
 * For everything that outlives a page and may hold something of private repositories, or read more of them. Where nobody
 * can tell what is private, all of it has to go.
 */
export function forgetWithAccess(forget: Forget): void {
  memories.push(forget);
}

/** Leaves nothing in memory of what an account read from private repositories. */
export function forgetPrivateMemory(pubkey: string): void {
  for (const forget of memories) forget((scope) => scope.startsWith(`private:${pubkey}:`));
}
