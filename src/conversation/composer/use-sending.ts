import { use$ } from "applesauce-react/hooks/use-$";
import { useEffect } from "react";
import { first } from "rxjs";
import { accounts } from "@/identity/accounts/accounts";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useAuthModal } from "@/identity/sign-in/auth-modal-context";
import { draftKey, moveDraft } from "../drafts/draft-store";
import { followOtherWindows, keysOnTheirWay, sendOnce } from "./texts-on-their-way";

interface Sending {
  /** Whether a text of the active account is on its way. Meanwhile other accounts can write in the same place. */
  isSending: boolean;
  /** Does nothing while any window sends the text. */
  sendOnce: (send: () => Promise<void>) => Promise<void>;
  /** For a text that nobody signed in for. It stays with whoever does, since it may still be refused. */
  signInToSend: (send: () => void) => void;
}

/** What is on its way from the place of these drafts. */
export function useSending(draftScope: string): Sending {
  const { openAuthModal } = useAuthModal();
  const ownKey = draftKey(useActivePubkey(), draftScope);
  useEffect(followOtherWindows, []);
  return {
    isSending: use$(keysOnTheirWay).has(ownKey),
    sendOnce: (send) => sendOnce(draftKey(accounts.active?.pubkey, draftScope), send),
    signInToSend(send) {
      accounts.active$
        .pipe(first((account) => account !== undefined))
        .subscribe(({ pubkey }) => moveDraft(draftKey(undefined, draftScope), draftKey(pubkey, draftScope)));
      openAuthModal("landing", send);
    },
  };
}
