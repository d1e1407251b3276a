import { IdentityStatus } from "applesauce-loaders/helpers/dns-identity";
import type { Profile } from "@/events/profile";
import { readClaimedAddress } from "./nip05-identity";
import { dnsIdentityLoader } from "./nip05-loader";

const claims = new WeakMap<Profile, ReturnType<typeof readClaimedAddress>>();

/** Thousands of profiles are compared with each letter that somebody types. */
function claimedAddressOf(profile: Profile) {
  if (!claims.has(profile)) claims.set(profile, readClaimedAddress(profile.nip05));
  return claims.get(profile);
}

/**
 * What tells somebody from whoever copied their profile: the address in it, in its normal form, once its domain is known
 * to name this very key. "asked" as long as that may still turn out.
 */
export type AddressCheck = { status: "confirmed"; address: string } | { status: "asked" | "unconfirmed" };

export function checkAddress(pubkey: string, profile: Profile | undefined): AddressCheck {
  if (!profile) return { status: "asked" };
  const claimed = claimedAddressOf(profile);
  if (!claimed) return { status: "unconfirmed" };
  const identity = dnsIdentityLoader.getIdentity(claimed.name, claimed.domain);
  if (!identity) return { status: "asked" };
  return identity.status === IdentityStatus.Found && identity.pubkey === pubkey
    ? { status: "confirmed", address: `${claimed.name}@${claimed.domain}` }
    : { status: "unconfirmed" };
}

/** Asks the domain behind the page. `answered$` of the loader tells when more is known. */
export function askForAddress(profile: Profile | undefined): void {
  const claimed = profile && claimedAddressOf(profile);
  if (claimed) dnsIdentityLoader.requestIdentity(claimed.name, claimed.domain).catch(() => {});
}

export function confirmedAddress(pubkey: string, profile: Profile | undefined): string | undefined {
  const check = checkAddress(pubkey, profile);
  return check.status === "confirmed" ? check.address : undefined;
}
