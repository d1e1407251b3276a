import { BadgeCheck } from "lucide-react";
import { nip05DisplayText } from "@/links/person-identifier";
import { useVerifiedNip05 } from "../names/use-verified-nip05";

/** Anybody can write any address into their profile: a mark says that its domain names them too. */
export function ClaimedAddress({ pubkey, address }: { pubkey: string; address: string }) {
  const isConfirmed = useVerifiedNip05(pubkey) !== undefined;
  return (
    <span
      title={isConfirmed ? "Confirmed by its domain" : "Not confirmed by its domain"}
      className="inline-flex items-center gap-1"
    >
      <span className="line-clamp-1 wrap-anywhere">{nip05DisplayText(address)}</span>
      {isConfirmed && (
        <BadgeCheck role="img" aria-label="Confirmed by its domain" className="size-3.5 text-open" />
      )}
    </span>
  );
}
