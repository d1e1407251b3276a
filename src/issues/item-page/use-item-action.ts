import { useState } from "react";
import { messageOf } from "@/lib/error-message";
import { useRecoveryToast } from "@/ui/feedback/use-recovery-toast";

/** How a failure can be mended, when not by doing the same again. */
interface Recovery {
  readonly label: string;
  readonly action: () => unknown;
}

/**
 * Runs what a control on an item's page publishes, and says whether it worked. A failure is shown with a way to try
 * again.
 */
export function useItemAction() {
  const { toast } = useRecoveryToast();
  const [busy, setBusy] = useState(false);

  async function attempt(action: () => Promise<void>): Promise<void> {
    setBusy(true);
    try {
      await action();
    } finally {
      setBusy(false);
    }
  }

  async function run(
    failureTitle: string,
    action: () => Promise<void>,
    recovery?: Recovery,
  ): Promise<boolean> {
    try {
      await attempt(action);
      return true;
    } catch (error) {
      toast({
        title: failureTitle,
        description: messageOf(error, failureTitle),
        variant: "destructive",
        recovery: recovery ?? { action: () => attempt(action) },
      });
      return false;
    }
  }

  return { busy, run };
}
