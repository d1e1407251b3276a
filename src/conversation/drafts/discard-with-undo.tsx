import { accounts } from "@/identity/accounts/accounts";
import { ToastButton } from "@/ui/feedback/toast-button";
import { toast } from "@/ui/feedback/toast-store";
import { keysOnTheirWay } from "../composer/texts-on-their-way";
import { discardDraft, draftKey, moveDraft } from "./draft-store";

const UNDO_SHOWN_MS = 10_000;

/** Takes a text away, and offers for a while to bring it back. `onUndo` shows its place again where that was closed. */
export function discardWithUndo(key: string, onUndo = () => {}): void {
  const { restore, isReplaced, forget } = discardDraft(key);
  const writer = accounts.active;
  /** Another window still shows the text, and may have sent it from there. */
  let isSentElsewhere = false;
  const sending = keysOnTheirWay.subscribe((keys) => {
    isSentElsewhere ||= keys.has(key);
  });
  const undo = () => {
    const isSent = isSentElsewhere && isReplaced();
    // What is private has gone with whoever logged out meanwhile.
    if (!isSent && (!writer || accounts.getAccountForPubkey(writer.pubkey))) {
      restore();
      const reader = accounts.active;
      // Whoever has signed in since takes it along.
      if (!writer && reader)
        moveDraft(key, key.replace(draftKey(undefined, ""), draftKey(reader.pubkey, "")));
      onUndo();
    }
    notice.dismiss();
  };
  const notice = toast({
    title: "Text discarded",
    action: { label: "Undo", controls: <ToastButton onClick={undo}>Undo</ToastButton> },
    duration: UNDO_SHOWN_MS,
    onGone() {
      sending.unsubscribe();
      forget();
    },
  });
}
