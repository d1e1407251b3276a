import { BadgeCheck } from "lucide-react";
import { addressText, ownerPathSegment, tellingNpub } from "@/links/person-identifier";
import { mergeClassNames } from "@/ui/class-names";
import { useAddressCheck } from "../names/use-verified-nip05";

/** An address that is about to be confirmed is soon there: the key doesn't flash up before it. */
const AFTER_A_MOMENT = "animate-fade-in [animation-delay:600ms] [animation-fill-mode:backwards]";

/**
 * What tells somebody from whoever copied their name and picture: their address, where its domain names this very key,
 * or else the key. It stands wherever people choose a person or a service, or learn whose something is.
 */
export function AddressOrKey({
  pubkey,
  className,
  inFull = false,
}: {
  pubkey: string;
  className?: string;
  /** The whole key, where a mistake can't be taken back. */
  inFull?: boolean;
}) {
  const check = useAddressCheck(pubkey);
  const classes = mergeClassNames("inline-flex min-w-0 text-muted", className);
  if (check.status === "confirmed")
    return (
      <span title="Confirmed by its domain" className={classes}>
        <span className="wrap-anywhere">
          {addressText(check.address)}
          <BadgeCheck
            role="img"
            aria-label="Confirmed by its domain"
            className="ml-1 inline size-3.5 align-text-bottom text-open"
          />
        </span>
      </span>
    );
  return (
    <span
      title={ownerPathSegment(pubkey)}
      className={mergeClassNames(
        classes,
        "font-mono",
        inFull && "text-xs wrap-anywhere",
        check.status === "asked" && AFTER_A_MOMENT,
      )}
    >
      {inFull ? ownerPathSegment(pubkey) : tellingNpub(pubkey)}
    </span>
  );
}
