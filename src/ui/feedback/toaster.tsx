/*
 * Draws the message that the toast store holds and looks after the focus around it. The store
 * decides what is shown and whether it is open; closing goes back to it through `onOpenChange`,
 * which reaches the kit with the other fields. `Toaster` picks the place, a dialog or the corner,
 * and `useWayBack` remembers where the focus came from. A closed message is still drawn, so that
 * it can slide out.
 */
import { type FocusEvent, useEffect, useLayoutEffect, useReducer, useRef } from "react";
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

/** A dialog may be scrolled elsewhere. The list is asked, since the toast itself is still sliding in. */
function scrollToToasts(toast: HTMLLIElement | null): void {
  // The parent is the list of the viewport. React also calls this with null when the toast goes
  // away, and then nothing happens.
  toast?.parentElement?.scrollIntoView({ block: "nearest" });
}

/** Whoever went from somewhere to the toast gets back there when it closes. The props belong around it. */
function useWayBack(isOpen: boolean) {
  const frame = useRef<HTMLDivElement>(null);
  const before = useRef<EventTarget | null>(null);

  // Runs when the toast closes. The focus is moved only if it is still in the toast or has fallen
  // to the body; whoever already went elsewhere stays there. The memory is then cleared, so a
  // later toast can't send anyone to an old place.
  useLayoutEffect(() => {
    const { activeElement, body } = document;
    if (isOpen || !(before.current instanceof HTMLElement)) return;
    if (activeElement === body || frame.current?.contains(activeElement)) before.current.focus();
    before.current = null;
  }, [isOpen]);

  const isInside = (target: Element | null) => frame.current?.contains(target) ?? false;
  return {
    ref: frame,
    onFocus({ relatedTarget }: FocusEvent) {
      // Only a step from outside counts: moving between two buttons of the toast keeps the first
      // origin.
      if (!isInside(relatedTarget)) before.current = relatedTarget;
    },
    onBlur({ relatedTarget }: FocusEvent) {
      // Whoever leaves the toast by themselves needs no way back.
      if (!isInside(relatedTarget)) before.current = null;
    },
  };
}

/** Draws the toast: in the corner of the window, or inside the dialog that is open. Mounted once. */
export function Toaster() {
  const shown = useToast();
  const container = shown?.container;
  // Whether the container is still in the page isn't React state, so its removal has to ask for a
  // new drawing.
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const frame = useWayBack(shown?.open ?? false);

  // Watches the direct children of the container's parent. Once the dialog is taken out, the
  // observer stops and the redraw puts a message that is still shown into the corner.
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

  if (!shown) return null;
  // `container` and `onGone` belong to the store and mustn't reach the kit's element; `open`,
  // `duration` and `variant` go on in `rest`.
  const { id, title, description, action, container: _, onGone: __, ...rest } = shown;
  const inside = container?.isConnected ?? false;
  const controls = action && <div>{action.controls}</div>;
  // The key is the id of the message: a new message mounts a fresh toast, while an update changes
  // the one that stands there.
  const list = (
    <div {...frame} data-toasts className="contents">
      <ToastProvider>
        <Toast
          key={id}
          ref={inside ? scrollToToasts : undefined}
          {...rest}
          className={mergeClassNames(inside && "flex-col items-start")}
        >
          <div className="grid min-w-0 gap-0.5">
            {title && <ToastTitle>{title}</ToastTitle>}
            {description && <ToastDescription>{description}</ToastDescription>}
            {action?.isBelow && controls}
          </div>
          {!action?.isBelow && controls}
          <ToastClose />
        </Toast>
        <ToastViewport className={mergeClassNames(inside && "static p-0 sm:max-w-none")} />
      </ToastProvider>
    </div>
  );
  // Inside the dialog the toast can be reached although the dialog holds the focus.
  return inside && container ? createPortal(list, container) : list;
}
