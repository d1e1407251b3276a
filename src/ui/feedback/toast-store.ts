import { type ReactNode, useSyncExternalStore } from "react";
import type { ToastLook } from "../controls/toast";

export type ToastFields = ToastLook & {
  title?: ReactNode;
  description?: ReactNode;
  action?: ReactNode;
  /** In milliseconds; Infinity keeps the toast until it is closed. */
  duration?: number;
  /** An open dialog in which the toast is shown, so that it can be reached while the dialog holds the focus. */
  container?: Element;
};

export type ToastRecord = ToastFields & { id: string; open: boolean; onOpenChange: (open: boolean) => void };

type ToastState = { toasts: readonly ToastRecord[] };

type ToastChange =
  | { type: "ADD_TOAST"; toast: ToastRecord }
  | { type: "UPDATE_TOAST"; toast: ToastFields & { id: string } }
  | { type: "DISMISS_TOAST"; toastId?: string }
  | { type: "REMOVE_TOAST"; toastId?: string };

/** One message at a time: a new one takes the place of any other. */
const TOAST_LIMIT = 1;
/** A closed toast stays in the list for a while, so that it can slide out. */
const TOAST_REMOVE_DELAY = 1_000_000;

function toastReducer({ toasts }: ToastState, change: ToastChange): ToastState {
  switch (change.type) {
    case "ADD_TOAST":
      return { toasts: [change.toast, ...toasts].slice(0, TOAST_LIMIT) };
    case "UPDATE_TOAST":
      return {
        toasts: toasts.map((toast) => (toast.id === change.toast.id ? { ...toast, ...change.toast } : toast)),
      };
    case "DISMISS_TOAST":
      return {
        toasts: toasts.map((toast) =>
          change.toastId === undefined || toast.id === change.toastId
            ? { ...toast, open: false, container: undefined }
            : toast,
        ),
      };
    case "REMOVE_TOAST":
      return {
        toasts: change.toastId === undefined ? [] : toasts.filter((toast) => toast.id !== change.toastId),
      };
  }
}

let state: ToastState = { toasts: [] };
let lastId = 0;
const listeners = new Set<() => void>();
const removals = new Map<string, ReturnType<typeof setTimeout>>();

function dispatch(change: ToastChange): void {
  if (change.type === "DISMISS_TOAST") {
    for (const { id } of state.toasts) {
      if (change.toastId === undefined || change.toastId === id) scheduleRemoval(id);
    }
  }
  state = toastReducer(state, change);
  for (const listener of listeners) listener();
}

function scheduleRemoval(id: string): void {
  if (removals.has(id)) return;
  removals.set(
    id,
    setTimeout(() => {
      removals.delete(id);
      dispatch({ type: "REMOVE_TOAST", toastId: id });
    }, TOAST_REMOVE_DELAY),
  );
}

/** Shows a message, from anywhere. */
export function toast(fields: ToastFields) {
  lastId = (lastId + 1) % Number.MAX_SAFE_INTEGER;
  const id = String(lastId);
  const dismiss = () => dispatch({ type: "DISMISS_TOAST", toastId: id });
  dispatch({
    type: "ADD_TOAST",
    toast: {
      ...fields,
      id,
      open: true,
      onOpenChange: (open) => {
        if (!open) dismiss();
      },
    },
  });
  return {
    id,
    dismiss,
    update: (changed: ToastFields) => dispatch({ type: "UPDATE_TOAST", toast: { ...changed, id } }),
  };
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

const dismissToast = (toastId?: string) => dispatch({ type: "DISMISS_TOAST", toastId });

export function useToast() {
  const { toasts } = useSyncExternalStore(subscribe, () => state);
  return { toasts, toast, dismiss: dismissToast };
}
