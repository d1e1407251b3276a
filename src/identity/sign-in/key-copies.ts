import { npubEncode } from "nostr-tools/nip19";
import { downloadFile } from "@/ui/download-file";
import { toast } from "@/ui/feedback/toast-store";
import { useCopiedMark } from "@/ui/feedback/use-copied-mark";
import { useRecoveryToast } from "@/ui/feedback/use-recovery-toast";

/** A secret key as people keep it, and whose it is. */
export interface WrittenKey {
  /** "nsec1…", or "ncryptsec1…" where a password protects it. */
  text: string;
  pubkey: string;
}

/** The two ways to take a key out of the page. `onSaved` hears of each that worked. */
export function useKeyCopies(key: WrittenKey, onSaved = () => {}) {
  const { copied, markCopied } = useCopiedMark();
  const recoveryToast = useRecoveryToast();

  const copyKey = async () => {
    try {
      await navigator.clipboard.writeText(key.text);
    } catch {
      recoveryToast.toast({
        title: "Copy failed",
        description: "Could not copy to clipboard. Please download the key instead.",
        variant: "destructive",
        recovery: { action: copyKey },
      });
      return;
    }
    markCopied();
    onSaved();
    toast({ title: "Key copied", description: "Paste it into your password manager now." });
  };

  const downloadKey = () => {
    try {
      downloadFile(keyFileName(key), new Blob([key.text], { type: "text/plain; charset=utf-8" }));
      onSaved();
    } catch {
      recoveryToast.toast({
        title: "Download failed",
        description: "Could not download the key file. Please copy it manually.",
        variant: "destructive",
        recovery: { action: downloadKey },
      });
    }
  };
  return { copied, copyKey, downloadKey };
}

/** Tells accounts and sites apart in a folder of saved keys. */
function keyFileName({ text, pubkey }: WrittenKey): string {
  const start = "npub1".length;
  const owner = npubEncode(pubkey).slice(start, start + 4);
  const form = text.slice(0, text.indexOf("1"));
  return `nostr-${location.hostname.replaceAll(".", "-")}-${owner}.${form}.txt`;
}
