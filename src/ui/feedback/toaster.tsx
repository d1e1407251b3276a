import { useEffect, useReducer, useRef } from "react";
import { createPortal } from "react-dom";
import { mergeClassNames } from "../class-names";
import {
  Toast,
  ToastClose,
  ToastDescription,
  ToastProvider,
  ToastTitle,
  ToastViewport,
} from "../controls/toast";
import { useToast } from "./toast-store";

/** Draws the toasts: in the corner of the window, or inside the dialog that is open. Mounted once. */
export function Toaster() {
  const { toasts } = useToast();
  const first = toasts[0];
  const container = first?.container;
  const viewport = useRef<HTMLOListElement>(null);
  const [, redraw] = useReducer((count: number) => count + 1, 0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each new toast is brought into view
  useEffect(() => {
    if (container?.isConnected) viewport.current?.scrollIntoView({ block: "nearest" });
  }, [container, first?.id]);

  useEffect(() => {
    const parent = container?.parentNode;
    if (!parent) return;
    const observer = new MutationObserver(() => {
      if (container.isConnected) return;
      observer.disconnect();
      redraw();
    });
    observer.observe(parent, { childList: true });
    return () => observer.disconnect();
  }, [container]);

  const inside = container?.isConnected ?? false;
  const list = (
    <ToastProvider>
      {toasts.map(({ id, title, description, action, container: _, ...rest }) => (
        <Toast key={id} {...rest} className={mergeClassNames(inside && "flex-col items-start")}>
          <div className="grid min-w-0 gap-0.5">
            {title && <ToastTitle>{title}</ToastTitle>}
            {description && <ToastDescription>{description}</ToastDescription>}
          </div>
          {action}
          <ToastClose />
        </Toast>
      ))}
      <ToastViewport ref={viewport} className={mergeClassNames(inside && "static p-0 sm:max-w-none")} />
    </ToastProvider>
  );
  return inside && container ? createPortal(list, container) : list;
}
