import { type RefObject, useRef, useState } from "react";
import { isWriting } from "../is-writing";

type CloseHandler = ((event: Event) => void) | undefined;

/** The kit gives the focus back a moment after something closed, on a busy page a second: whoever writes by then goes on. */
export function unlessWriting(onCloseAutoFocus: CloseHandler): (event: Event) => void {
  return (event) => {
    onCloseAutoFocus?.(event);
    if (isWriting()) event.preventDefault();
  };
}

/** Who chose an entry of a menu gets back to the button that opened it: the menu itself is gone by then. */
function lastingElement(focused: Element | null): HTMLElement | null {
  const menuTrigger = focused?.closest('[role="menu"]')?.getAttribute("aria-labelledby");
  const element = menuTrigger ? document.getElementById(menuTrigger) : focused;
  return element instanceof HTMLElement && element !== document.body ? element : null;
}

type Opener = RefObject<HTMLElement | null>;

/** Where people were before the first of several dialogs that took each other's place. */
let beforeDialogs: HTMLElement | null = null;
/** What held it: after signing in, the account menu stands there in place of "Log in". */
let placeBefore: HTMLElement | null = null;

/**
 * Gives the focus back to what had it when a dialog opened. The kit does so only for triggers that are part of the
 * dialog; without one, whoever works by keyboard would begin at the top of the page again.
 */
export function useReturnedFocus(onCloseAutoFocus: CloseHandler) {
  const opener: Opener = useRef(null);
  return {
    opener,
    onCloseAutoFocus(event: Event) {
      unlessWriting(onCloseAutoFocus)(event);
      const successor = placeBefore?.querySelector<HTMLElement>("button, a");
      const lasting = [opener.current, beforeDialogs, successor].find((element) => element?.isConnected);
      if (event.defaultPrevented || !lasting) return;
      event.preventDefault();
      lasting.focus();
    },
  };
}

/** Stands in the content of a dialog. It looks while that is first drawn, before a field there takes the focus. */
export function OpenerNote({ opener }: { opener: Opener }) {
  useState(() => {
    const element = lastingElement(document.activeElement);
    opener.current = element;
    if (element && !element.closest('[role="dialog"], [role="alertdialog"], [data-toasts]')) {
      beforeDialogs = element;
      placeBefore = element.parentElement;
    }
  });
  return null;
}
