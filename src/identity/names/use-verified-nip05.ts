import { useEffect, useReducer } from "react";
import { buildUserPath } from "@/links/person-identifier";
import { useProfile } from "../people/use-profile";
import { readClaimedAddress } from "./nip05-identity";
import { dnsIdentityLoader } from "./nip05-loader";

/** The address in its normal form, when its domain is already known to name this person. */
function cachedVerifiedNip05(nip05: string | undefined, pubkey: string): string | undefined {
  const address = readClaimedAddress(nip05);
  if (address === undefined) return undefined;
  const identity = dnsIdentityLoader.getIdentity(address.name, address.domain);
  const isConfirmed = identity?.status === "found" && identity.pubkey === pubkey;
  return isConfirmed ? `${address.name}@${address.domain}` : undefined;
}

/**
 * The NIP-05 address of someone's profile, once its domain has confirmed it. Anybody can write any address into a
 * profile, so none is shown before that.
 */
export function useVerifiedNip05(pubkey: string | undefined): string | undefined {
  const nip05 = useProfile(pubkey)?.nip05;
  const [, showAnswer] = useReducer((answers: number) => answers + 1, 0);

  useEffect(() => {
    const address = readClaimedAddress(nip05);
    if (address === undefined || dnsIdentityLoader.getIdentity(address.name, address.domain)) return;
    let wanted = true;
    dnsIdentityLoader.requestIdentity(address.name, address.domain).then(
      (identity) => {
        dnsIdentityLoader.identities.set(`${address.name}@${address.domain}`, identity);
        if (wanted) showAnswer();
      },
      () => {}, // the path then keeps the key
    );
    return () => {
      wanted = false;
    };
  }, [nip05]);

  return pubkey === undefined ? undefined : cachedVerifiedNip05(nip05, pubkey);
}

/** Where someone's profile page is. */
export function useUserPath(pubkey: string): string {
  return buildUserPath(pubkey, useVerifiedNip05(pubkey));
}
