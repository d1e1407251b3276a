import { useEffect, useReducer } from "react";
import { buildUserPath } from "@/links/person-identifier";
import { useProfile } from "../people/use-profile";
import { type AddressCheck, checkAddress } from "./confirmed-address";
import { readClaimedAddress } from "./nip05-identity";
import { dnsIdentityLoader } from "./nip05-loader";

/** Whether the domain of the address in somebody's profile names them; it is asked when that isn't known. */
export function useAddressCheck(pubkey: string | undefined): AddressCheck {
  const profile = useProfile(pubkey);
  const nip05 = profile?.nip05;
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

  return checkAddress(pubkey ?? "", profile);
}

/**
 * The NIP-05 address of someone's profile, once its domain has confirmed it. Anybody can write any address into a
 * profile, so none is shown before that.
 */
export function useVerifiedNip05(pubkey: string | undefined): string | undefined {
  const check = useAddressCheck(pubkey);
  return check.status === "confirmed" ? check.address : undefined;
}

/** Where someone's profile page is. */
export function useUserPath(pubkey: string): string {
  return buildUserPath(pubkey, useVerifiedNip05(pubkey));
}
