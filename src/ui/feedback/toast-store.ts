import { type ReactNode, useSyncExternalStore } from "react";
import type { ToastLook } from "../controls/toast";

/** What people can do about a message. A press leaves the toast open. */
export interface ToastAction {
  controls: ReactNode;
  /** Under the text, for more than one button. */
  isBelow?: boolean;
}

export type ToastFields = ToastLook & {
  title?: ReactNode;
  description?: ReactNode;
  action?: ToastAction;
  /** In milliseconds; Infinity keeps the toast until it is closed. */
  duration?: number;
  /** An open dialog in which the toast is shown, so that it can be reached while the dialog holds the focus. */
  container?: Element;
  /** The toast was closed, or another one took its place. */
  onGone?: () => void;
};

type ToastRecord = ToastFields & { id: string; open: boolean; onOpenChange: (open: boolean) => void };

/** One message at a time: a new one takes the place of any other. A closed one stays, so that it can slide out. */
let shown: ToastRecord | undefined;
let lastId = 0;
const listeners = new Set<() => void>();

function show(next: ToastRecord): void {
  const before = shown;
  shown = next;
  for (const listener of listeners) listener();
  if (before?.open && !(next.open && next.id === before.id)) before.onGone?.();
}

/** Shows a message, from anywhere. */
export function toast(fields: ToastFields) {
  const id = String(++lastId);
  const change = (changes: Partial<ToastRecord>) => {
    if (shown?.id === id) show({ ...shown, ...changes });
  };
  const dismiss = () => change({ open: false, container: undefined });
  const onOpenChange = (open: boolean) => {
    if (!open) dismiss();
  };
  show({ ...fields, id, open: true, onOpenChange });
  return { id, dismiss, update: (changed: ToastFields) => change(changed) };
}

/** For pleasant news that show on the page as well: a warning that still stands there matters more. */
export function toastUnlessWarned(fields: ToastFields): void {
  if (!shown?.open || shown.variant !== "destructive") toast(fields);
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** The latest message, closed or not. */
export function useToast(): ToastRecord | undefined {
  return useSyncExternalStore(subscribe, () => shown);
}
