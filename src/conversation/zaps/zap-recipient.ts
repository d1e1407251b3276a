import type { Profile } from "@/events/profile";

/** Where a person can be paid over lightning: an address, or the older encoded form of one. */
export function lightningAddressOf(profile: Profile | undefined): string | undefined {
  return profile?.lud16?.trim() || profile?.lud06?.trim() || undefined;
}

/** Why somebody can't be paid by the visitor; screens have their own words for it. */
export type ZapRefusal = "signed-out" | "own" | "no-address";

export function zapRefusal(
  visitor: string | undefined,
  recipient: string,
  profile: Profile | undefined,
): ZapRefusal | undefined {
  if (visitor === undefined) return "signed-out";
  if (visitor === recipient) return "own";
  return lightningAddressOf(profile) === undefined ? "no-address" : undefined;
}
