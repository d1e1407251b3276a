import { first } from "rxjs";
import { accounts } from "@/identity/accounts/accounts";
import { ToastButton } from "@/ui/feedback/toast-button";
import { toast } from "@/ui/feedback/toast-store";
import { keysOnTheirWay } from "../composer/texts-on-their-way";
import { discardDraft, draftKey, moveDraft } from "./draft-store";

const UNDO_SHOWN_MS = 10_000;

/** Takes a text away, and offers for a while to bring it back. `onUndo` shows its place again where that was closed. */
export function discardWithUndo(key: string, onUndo = () => {}): void {
  const { restore, restoreOnDevice, isReplaced, isOtherText, forget } = discardDraft(key);
  const writer = accounts.active;
  /** Another window still shows the text, and may have sent it from there. */
  let isSentElsewhere = false;
  const sending = keysOnTheirWay.subscribe((keys) => {
    isSentElsewhere ||= keys.has(key) && !isOtherText();
  });
  // What is private has gone with whoever logged out meanwhile.
  const isGone = () =>
    (isSentElsewhere && isReplaced()) || (writer && !accounts.getAccountForPubkey(writer.pubkey));
  /** Whoever has signed in since takes it along. */
  const placeNow = () =>
    writer ? key : key.replace(draftKey(undefined, ""), draftKey(accounts.active?.pubkey, ""));
  const bringBack = () => {
    if (isGone()) return;
    restore();
    if (placeNow() !== key) moveDraft(key, placeNow());
    onUndo();
  };
  let isWanted = false;
  const undo = () => {
    isWanted = !isGone();
    if (isWanted) restoreOnDevice();
    // While the next text is on its way from there, the field has to say what is sent.
    keysOnTheirWay.pipe(first((keys) => isSentElsewhere || !keys.has(placeNow()))).subscribe(bringBack);
    notice.dismiss();
  };
  const notice = toast({
    title: "Text discarded",
    action: { controls: <ToastButton onClick={undo}>Undo</ToastButton> },
    duration: UNDO_SHOWN_MS,
    onGone() {
      sending.unsubscribe();
      if (!isWanted) forget();
    },
  });
}
