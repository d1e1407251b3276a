import { useLayoutEffect, useRef, useState } from "react";
import { messageOf } from "@/lib/error-message";
import { useRecoveryToast } from "./use-recovery-toast";

interface ActionOptions<Choice extends unknown[]> {
  /** Shown for errors that say nothing of themselves. */
  unexplained?: string;
  /** What the button on the notice of a failure reads, and does if it isn't the same again. */
  recovery?: { label: string; action?: (...choice: Choice) => unknown };
}

interface RunningAction<Choice extends unknown[]> {
  busy: boolean;
  /** Does it, and says whether it worked. A failure is shown under this title. */
  run: (failureTitle: string, ...choice: Choice) => Promise<boolean>;
}

/**
 * What a control does. Who tries again after a failure means what the page says by then: `action` is always the one of
 * the last picture, with the fields as they read now. Only what the press itself chose stays, and is given to it.
 */
export function useAction<Choice extends unknown[]>(
  action: (...choice: Choice) => Promise<void>,
  { unexplained, recovery }: ActionOptions<Choice> = {},
): RunningAction<Choice> {
  const { toast, shownTo } = useRecoveryToast();
  const [busy, setBusy] = useState(false);
  const latest = useRef(action);
  useLayoutEffect(() => {
    latest.current = action;
  });
  /** Takes away the notice of the last failure, and with it the offer to do that again. */
  const forgetFailure = useRef(() => {});

  async function attempt(...choice: Choice): Promise<void> {
    setBusy(true);
    try {
      await latest.current(...choice);
    } finally {
      setBusy(false);
    }
  }

  async function run(failureTitle: string, ...choice: Choice): Promise<boolean> {
    forgetFailure.current();
    const owner = shownTo();
    try {
      await attempt(...choice);
      return true;
    } catch (error) {
      const { dismiss } = toast({
        title: failureTitle,
        description: messageOf(error, unexplained ?? failureTitle),
        variant: "destructive",
        recovery: { label: recovery?.label, owner, action: () => (recovery?.action ?? attempt)(...choice) },
      });
      forgetFailure.current = dismiss;
      return false;
    }
  }

  return { busy, run };
}
