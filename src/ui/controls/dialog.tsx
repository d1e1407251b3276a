/*
 * Dialogs in the app's look, built on Radix. DialogContent brings its own portal, overlay and
 * close button, so a caller puts just the header, body and footer into it. useReturnedFocus
 * supplies both the opener handed to OpenerNote and the handler that runs when the dialog closes
 * and the focus has to go somewhere.
 */
import { X } from "lucide-react";
import { Dialog as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { mergeClassNames } from "../class-names";
import { OpenerNote, useReturnedFocus } from "./returned-focus";

/**
 * Plain strings, so that a panel not made with DialogContent can look the same.
 */
export const DIALOG_OVERLAY_CLASSES = "fixed inset-0 z-50 animate-fade-in bg-black/60";
export const DIALOG_PANEL_CLASSES =
  "fixed top-1/2 left-1/2 z-50 flex max-h-[calc(100dvh-2rem)] w-[calc(100%-1.5rem)] max-w-lg -translate-x-1/2 -translate-y-1/2 animate-appear flex-col gap-4 overflow-x-hidden overflow-y-auto overscroll-contain rounded-lg border bg-surface p-5 text-ink shadow-float outline-none";
export const DIALOG_HEADER_CLASSES = "flex flex-col gap-1.5 text-center sm:text-left";
export const DIALOG_FOOTER_CLASSES = "flex flex-col-reverse gap-2 sm:flex-row sm:justify-end";
export const DIALOG_TITLE_CLASSES = "text-lg font-semibold";
export const DIALOG_DESCRIPTION_CLASSES = "text-sm text-muted";

export const Dialog = Kit.Root;
const DialogPortal = Kit.Portal;

function DialogOverlay({ className, ...rest }: ComponentProps<typeof Kit.Overlay>) {
  return <Kit.Overlay className={mergeClassNames(DIALOG_OVERLAY_CLASSES, className)} {...rest} />;
}

export function DialogContent({ className, children, ...rest }: ComponentProps<typeof Kit.Content>) {
  // The caller's handler goes in here rather than straight to the panel. The one that comes back
  // is set after the spread, or the caller's would replace it.
  const { opener, onCloseAutoFocus } = useReturnedFocus(rest.onCloseAutoFocus);
  // The strip of the close button takes no room of its own. In spacing units its top margin,
  // height, bottom margin and the gap after it make -5 + 11 - 10 + 4 = 0, and on phones -5 + 13 -
  // 12 + 4 = 0. The scroll padding of 13 is the height of the taller strip and keeps what is
  // scrolled into view clear of it.
  return (
    <DialogPortal>
      <DialogOverlay />
      <Kit.Content
        className={mergeClassNames(DIALOG_PANEL_CLASSES, "scroll-pt-13", className)}
        {...rest}
        onCloseAutoFocus={onCloseAutoFocus}
      >
        <OpenerNote opener={opener} />
        {children}
        {/* Last in the document, so that a dialog opens with the focus on its content. It stays in reach while the content
            scrolls, which goes below the whole strip: only the header, which keeps clear of the button, stands on it. */}
        <div className="sticky -top-5 z-10 order-first -mx-5 -mt-5 -mb-10 flex h-11 shrink-0 justify-end bg-surface max-md:-mb-12 max-md:h-13">
          <Kit.Close className="mt-3 mr-3 inline-flex size-8 items-center justify-center rounded-md bg-surface text-muted transition-colors hover:bg-raised hover:text-ink max-md:mt-2 max-md:mr-2 max-md:size-11">
            <X className="size-4" aria-hidden />
            <span className="sr-only">Close</span>
          </Kit.Close>
        </div>
      </Kit.Content>
    </DialogPortal>
  );
}

/** Presses beside its texts reach the close button, which lies below. */
export function DialogHeader({ className, ...rest }: ComponentProps<"div">) {
  return (
    <div
      className={mergeClassNames(
        DIALOG_HEADER_CLASSES,
        "pointer-events-none relative z-20 *:pointer-events-auto sm:pr-8",
        className,
      )}
      {...rest}
    />
  );
}

/**
 * On narrow screens the buttons stack in reverse, so the last one, which stands at the right on
 * wide screens, comes out on top.
 */
export function DialogFooter({ className, ...rest }: ComponentProps<"div">) {
  return <div className={mergeClassNames(DIALOG_FOOTER_CLASSES, className)} {...rest} />;
}

/**
 * On narrow screens the side margins keep the centred title clear of the close button; on wider
 * ones the header's right padding does that.
 */
export function DialogTitle({ className, ...rest }: ComponentProps<typeof Kit.Title>) {
  return <Kit.Title className={mergeClassNames(DIALOG_TITLE_CLASSES, "max-sm:mx-8", className)} {...rest} />;
}

export function DialogDescription({ className, ...rest }: ComponentProps<typeof Kit.Description>) {
  return <Kit.Description className={mergeClassNames(DIALOG_DESCRIPTION_CLASSES, className)} {...rest} />;
}
