/** Why somebody can't be paid by the visitor; screens have their own words for it. */
export type ZapRefusal =
  | "private"
  | "signed-out"
  | "own"
  | "no-address"
  /** Some relay couldn't tell what it says: there may be an address. */
  | "unread-profile";

/** Whoever delivers a payment publishes what it was for, so nothing in a private repository can be paid for. */
export function zapRefusal(
  visitor: string | undefined,
  recipient: string,
  isPrivate: boolean,
): ZapRefusal | undefined {
  if (isPrivate) return "private";
  if (visitor === undefined) return "signed-out";
  return visitor === recipient ? "own" : undefined;
}
