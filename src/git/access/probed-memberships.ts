// Apart from what asks the servers: logging out forgets them, and the first page loads nothing else for that.

/** Whether servers let an account in, by access scope and repository root. */
export const membershipProbes = new Map<string, Promise<void>>();

export function clearMembershipProbes(pubkey: string): void {
  for (const key of membershipProbes.keys()) {
    if (key.startsWith(`private:${pubkey}:`)) membershipProbes.delete(key);
  }
}
