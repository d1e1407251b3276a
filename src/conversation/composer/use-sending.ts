import { use$ } from "applesauce-react/hooks/use-$";
import { BehaviorSubject, first } from "rxjs";
import { accounts } from "@/identity/accounts/accounts";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useAuthModal } from "@/identity/sign-in/auth-modal-context";
import { draftKey, moveDraft } from "../drafts/draft-store";

/**
 * The keys of the drafts that are on their way. A signer may wait for its owner for minutes: whoever comes back to the
 * page meanwhile must not send the text twice.
 */
const sentKeys = new BehaviorSubject<readonly string[]>([]);

interface Sending {
  /** Whether a text of the active account is on its way. Meanwhile other accounts can write in the same place. */
  isSending: boolean;
  followSending: <Result>(sending: Promise<Result>) => Promise<Result>;
  /** For a text that nobody signed in for. It stays with whoever does, since it may still be refused. */
  signInToSend: (send: () => void) => void;
}

/** What is on its way from the place of these drafts. */
export function useSending(draftScope: string): Sending {
  const { openAuthModal } = useAuthModal();
  const ownKey = draftKey(useActivePubkey(), draftScope);
  return {
    isSending: use$(sentKeys).includes(ownKey),
    async followSending(sending) {
      const key = draftKey(accounts.active?.pubkey, draftScope);
      sentKeys.next([...sentKeys.value, key]);
      try {
        return await sending;
      } finally {
        sentKeys.next(sentKeys.value.filter((other) => other !== key));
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
