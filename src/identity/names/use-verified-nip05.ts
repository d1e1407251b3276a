import { useEffect, useReducer } from "react";
import { buildUserPath, isNip05Address, normalizeNip05 } from "@/links/person-identifier";
import { useProfile } from "../people/use-profile";
import { splitNip05Address } from "./nip05-identity";
import { dnsIdentityLoader } from "./nip05-loader";

/** The address in its normal form, when its domain is already known to name this person. */
export function cachedVerifiedNip05(nip05: string | undefined, pubkey: string): string | undefined {
  if (nip05 === undefined) return undefined;
  const address = normalizeNip05(nip05);
  const identity = dnsIdentityLoader.identities.get(address);
  return identity?.status === "found" && identity.pubkey === pubkey ? address : undefined;
}

/**
 * The NIP-05 address of someone's profile, once its domain has confirmed it. Anybody can write any address into a
 * profile, so none is shown before that.
 */
export function useVerifiedNip05(pubkey: string | undefined): string | undefined {
  const claimed = useProfile(pubkey)?.nip05;
  // Only what is written like an address may be asked for, or become part of a path.
  const nip05 = claimed !== undefined && isNip05Address(claimed) ? claimed : undefined;
  const [, showAnswer] = useReducer((answers: number) => answers + 1, 0);

  useEffect(() => {
    const address = nip05 === undefined ? undefined : splitNip05Address(normalizeNip05(nip05));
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
