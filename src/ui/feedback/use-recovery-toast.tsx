import { createContext, useCallback, useContext, useEffect, useLayoutEffect, useRef } from "react";
import { RetryButton } from "./retry-controls";
import { type ToastFields, toast } from "./toast-store";

const RecoveryScope = createContext("");

/** A retry belongs to whom the page was shown to when it failed: `value` names the signed-in account. */
export const RecoveryScopeProvider = RecoveryScope.Provider;

type RecoveryToastFields = ToastFields & {
  /** What to try again, offered as a button on the toast. */
  recovery?: {
    action: () => unknown;
    label?: string;
    /** Whose it is, if it took a while to fail: others may be signed in by now. See `shownTo`. */
    owner?: string;
  };
};

/** The open dialog on top, where a toast must stand to be reachable. */
export function openDialogElement(): Element | undefined {
  const dialogs = document.querySelectorAll(
    ':is([role="dialog"], [role="alertdialog"])[data-state="open"]:not([aria-hidden="true"])',
  );
  return dialogs[dialogs.length - 1];
}

/** Toasts for failures that can be retried from the toast, as long as the screen that raised them is there. */
export function useRecoveryToast() {
  const scope = useContext(RecoveryScope);
  const currentScope = useRef(scope);
  useLayoutEffect(() => {
    currentScope.current = scope;
  }, [scope]);

  const mounted = useRef(false);
  const dismissLast = useRef<(() => void) | null>(null);
  useEffect(() => {
    mounted.current = true;
    return () => {
      mounted.current = false;
      dismissLast.current?.();
    };
  }, []);

  const raise = useCallback(({ recovery, ...fields }: RecoveryToastFields) => {
    const { action, label = "Retry now", owner = currentScope.current } = recovery ?? {};
    if (!action || !mounted.current || currentScope.current !== owner) return toast(fields);
    const raisedAt = window.location.href;
    const retry = async () => {
      if (!mounted.current || currentScope.current !== owner || window.location.href !== raisedAt) {
        throw new Error("This action belongs to a previous page or account. Reopen it to try again.");
      }
      await action();
      raised.dismiss();
    };
    const raised = toast({
      ...fields,
      duration: Number.POSITIVE_INFINITY,
      container: openDialogElement(),
      action: { controls: <RetryButton onRetry={retry} label={label} /> },
    });
    dismissLast.current = raised.dismiss;
    return raised;
  }, []);
  /** The account whose page this is at the moment. */
  const shownTo = useCallback(() => currentScope.current, []);
  return { toast: raise, shownTo };
}
