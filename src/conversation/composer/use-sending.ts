import { useState } from "react";
import { first } from "rxjs";
import { accounts } from "@/identity/accounts/accounts";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useAuthModal } from "@/identity/sign-in/auth-modal-context";
import { draftKey, moveDraft } from "../drafts/draft-store";

export interface Sending {
  /** Whether a text of the active account is on its way. Meanwhile other accounts can write in the same place. */
  isSending: boolean;
  followSending: <Result>(sending: Promise<Result>) => Promise<Result>;
  /** For a text that nobody signed in for. It stays with whoever does, since it may still be refused. */
  signInToSend: (send: () => void) => void;
}

/** What is on its way from the place of these drafts. */
export function useSending(draftScope: string): Sending {
  const { openAuthModal } = useAuthModal();
  const [senders, setSenders] = useState<readonly (string | undefined)[]>([]);
  return {
    isSending: senders.includes(useActivePubkey()),
    async followSending(sending) {
      const sender = accounts.active?.pubkey;
      setSenders((others) => [...others, sender]);
      try {
        return await sending;
      } finally {
        setSenders((all) => all.filter((other) => other !== sender));
      }
    },
    signInToSend(send) {
      accounts.active$
        .pipe(first((account) => account !== undefined))
        .subscribe(({ pubkey }) => moveDraft(draftKey(undefined, draftScope), draftKey(pubkey, draftScope)));
      openAuthModal("landing", send);
    },
  };
}
