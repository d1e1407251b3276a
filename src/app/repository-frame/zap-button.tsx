import { Zap } from "lucide-react";
import type { NostrEvent } from "nostr-tools/pure";
import { useState } from "react";
import { useZapRecipient } from "@/conversation/zaps/use-zap-recipient";
import type { ZapRefusal } from "@/conversation/zaps/zap-recipient";
import { OpenZapDialog } from "@/conversation/zaps/zap-summary";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useAuthModal } from "@/identity/sign-in/auth-modal-context";
import { countedText, formatCompactNumber } from "@/lib/number-text";
import { useRepoZapTotals } from "@/repo/social/social-counts";
import { SocialButton } from "./social-button";

interface RepoZapButtonProps {
  targetAnnouncement: NostrEvent | undefined;
  allAnnouncements: readonly NostrEvent[];
}

/** Who is signed out may press the button, to sign in. */
const REFUSALS: { readonly [Refusal in ZapRefusal]?: string } = {
  own: "You can't zap your own repo",
  "no-address": "Maintainer has no lightning address",
  "unread-profile": "The maintainer's profile can't be read right now",
};

/** Pays the maintainer whose copy is open. */
export function RepoZapButton({ targetAnnouncement, allAnnouncements }: RepoZapButtonProps) {
  const recipient = targetAnnouncement?.pubkey;
  const { address, refusal } = useZapRecipient(recipient);
  const { totalSats, zappers } = useRepoZapTotals(allAnnouncements);
  const visitor = useActivePubkey();
  const { openAuthModal } = useAuthModal();
  const [isOpen, setIsOpen] = useState(false);
  if (isOpen && refusal) setIsOpen(false);
  return (
    <>
      <SocialButton
        icon={Zap}
        label="Zap"
        title="Zap this repository"
        disabledReason={refusal && REFUSALS[refusal]}
        busy={isOpen && !address} // it opens once the address is found
        onPress={() => (visitor === undefined ? openAuthModal() : setIsOpen(true))}
        count={totalSats}
        peopleTitle="Zappers"
        summary={`${formatCompactNumber(totalSats)} sats from ${countedText(zappers.length, "zapper")}`}
        people={zappers.map((zapper) => ({
          pubkey: zapper.pubkey,
          note: formatCompactNumber(zapper.totalSats),
        }))}
      />
      {isOpen && targetAnnouncement && address && (
        <OpenZapDialog event={targetAnnouncement} lnurl={address} onClose={() => setIsOpen(false)} />
      )}
    </>
  );
}
