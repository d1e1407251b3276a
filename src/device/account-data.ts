type Forget = (pubkey: string) => unknown;

const rooms: Forget[] = [];

/**
 * For everything that the device keeps by account: says how what is secret of it goes when that account logs out. People may
 * do so on any page, so the file that calls this has to be loaded with the start.
 */
export function forgetWithAccount(forget: Forget): void {
  rooms.push(forget);
}

/** Whoever uses the device next finds no secret of somebody who has logged out. */
export function forgetAccountData(pubkey: string): void {
  for (const forget of rooms) forget(pubkey);
}
