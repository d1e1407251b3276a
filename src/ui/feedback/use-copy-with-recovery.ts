import { useCallback } from "react";
import { useRecoveryToast } from "./use-recovery-toast";

/** Copies a text, or runs what writes to the clipboard itself; a refusal is shown with a way to try again. */
export function useCopyWithRecovery() {
  const { toast } = useRecoveryToast();
  return useCallback(
    async (content: string | (() => unknown), onDone?: () => void) => {
      const copy = async () => {
        await (typeof content === "string" ? navigator.clipboard.writeText(content) : content());
        onDone?.();
      };
      try {
        await copy();
      } catch {
        toast({
          title: "Could not copy to clipboard",
          description: "Allow clipboard access and retry, or copy the displayed content manually.",
          variant: "destructive",
          recovery: { action: copy },
        });
      }
    },
    [toast],
  );
}
