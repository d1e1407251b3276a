import { use$ } from "applesauce-react/hooks/use-$";
import { useEffect } from "react";
import { accounts } from "@/identity/accounts/accounts";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { useAuthModal } from "@/identity/sign-in/auth-modal-context";
import { toast } from "@/ui/feedback/toast-store";
import { type DraftRecord, draftKey, readDraftEntry } from "../drafts/draft-store";
import { followOtherWindows, keysOnTheirWay, sendOnce } from "./texts-on-their-way";

interface Sending {
  /** Whether a text of the active account is on its way. Meanwhile other accounts can write in the same place. */
  isSending: boolean;
  /** Sends the draft that has this key by now, as it stands, unless any window is sending it already. */
  sendOnce: (send: (draft: DraftRecord, key: string) => Promise<void>) => Promise<void>;
  /** Whether this place shows the draft with this key: by the time that it is sent, somebody else may write here. */
  isShown: (key: string) => boolean;
  /** For a text that nobody signed in for. It goes along with whoever does, since it may still be refused. */
  signInToSend: (send: () => void) => void;
}

/** What is on its way from the place of these drafts. */
export function useSending(draftScope: string): Sending {
  const { openAuthModal } = useAuthModal();
  const ownKey = draftKey(useActivePubkey(), draftScope);
  const keyNow = () => draftKey(accounts.active?.pubkey, draftScope);
  useEffect(followOtherWindows, []);
  return {
    isSending: use$(keysOnTheirWay).has(ownKey),
    sendOnce(send) {
      const key = keyNow();
      return sendOnce(key, () => send(readDraftEntry(key).draft, key));
    },
    isShown: (key) => key === keyNow(),
    signInToSend(send) {
      const pressed = readDraftEntry(keyNow()).draft;
      openAuthModal("landing", () => {
        if (readDraftEntry(keyNow()).draft === pressed) return send();
        toast({
          title: "Not sent yet",
          description: "You had begun to write here before. Look the text over, then send it.",
        });
      });
    },
  };
}
