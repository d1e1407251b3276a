import type { Profile } from "@/events/profile";

/** Where a person can be paid over lightning: an address, or the older encoded form of one. */
export function lightningAddressOf(profile: Profile | undefined): string | undefined {
  return profile?.lud16?.trim() || profile?.lud06?.trim() || undefined;
}

/** Why somebody can't be paid by the visitor; screens have their own words for it. */
export type ZapRefusal = "private" | "signed-out" | "own" | "no-address";

/** Whoever delivers a payment publishes what it was for, so nothing in a private repository can be paid for. */
export function zapRefusal(
  visitor: string | undefined,
  recipient: string,
  profile: Profile | undefined,
  isPrivate = false,
): ZapRefusal | undefined {
  if (isPrivate) return "private";
  if (visitor === undefined) return "signed-out";
  if (visitor === recipient) return "own";
  return lightningAddressOf(profile) === undefined ? "no-address" : undefined;
}
