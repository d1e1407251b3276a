/** Why somebody can't be paid by the visitor; screens have their own words for it. */
export type ZapRefusal = "private" | "signed-out" | "own" | MissingAddress;

/** "unread-profile" while no relay could tell what it says. */
export type MissingAddress = "no-address" | "unread-profile";

/** Whoever delivers a payment publishes what it was for, so nothing in a private repository can be paid for. */
export function zapRefusal(
  visitor: string | undefined,
  recipient: string,
  missing: MissingAddress | undefined,
  isPrivate = false,
): ZapRefusal | undefined {
  if (isPrivate) return "private";
  if (visitor === undefined) return "signed-out";
  if (visitor === recipient) return "own";
  return missing;
}
