import { addressText } from "@/links/person-identifier";
import { useAddressCheck } from "../names/use-verified-nip05";
import { AddressOrKey } from "./address-or-key";

/** The address in somebody's profile, where people read what they say of themselves. Anybody can write any. */
export function ClaimedAddress({ pubkey, address }: { pubkey: string; address: string }) {
  const { status } = useAddressCheck(pubkey);
  if (status === "confirmed") return <AddressOrKey pubkey={pubkey} />;
  return (
    <span className="inline-flex max-w-full items-center gap-1">
      <span className="wrap-anywhere">{addressText(address)}</span>
      {status === "unconfirmed" && <span title="Its domain doesn’t name this key">(unconfirmed)</span>}
    </span>
  );
}
