import { useState } from "react";
import { messageOf } from "@/lib/error-message";
import { type RecoveryToastFields, useRecoveryToast } from "./use-recovery-toast";

/** Does it, and says whether it worked. A failure is shown with another way to mend it, or else by doing the same again. */
export type RunAction = (
  failureTitle: string,
  action: () => Promise<void>,
  recovery?: RecoveryToastFields["recovery"],
) => Promise<boolean>;

/** Runs what a control does. `unexplained` is shown for errors that say nothing of themselves. */
export function useAction(unexplained?: string): { busy: boolean; run: RunAction } {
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

  const run: RunAction = async (failureTitle, action, recovery = { action: () => attempt(action) }) => {
    try {
      await attempt(action);
      return true;
    } catch (error) {
      toast({
        title: failureTitle,
        description: messageOf(error, unexplained ?? failureTitle),
        variant: "destructive",
        recovery,
      });
      return false;
    }
  };

  return { busy, run };
}
