/*
 * Dresses Radix's alert dialog in the same panel, header, footer and text classes as the ordinary
 * dialog, and its two buttons in the button styles. Root and trigger are passed on unchanged.
 * AlertDialogContent brings its own portal and overlay, so callers place only the content and what
 * belongs inside it.
 */
import { AlertDialog as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { mergeClassNames } from "../class-names";
import { buttonVariants } from "./button";
import {
  DIALOG_DESCRIPTION_CLASSES,
  DIALOG_FOOTER_CLASSES,
  DIALOG_HEADER_CLASSES,
  DIALOG_OVERLAY_CLASSES,
  DIALOG_PANEL_CLASSES,
  DIALOG_TITLE_CLASSES,
} from "./dialog";
import { OpenerNote, useReturnedFocus } from "./returned-focus";

export const AlertDialog = Kit.Root;
export const AlertDialogTrigger = Kit.Trigger;
const AlertDialogPortal = Kit.Portal;

function AlertDialogOverlay({ className, ...rest }: ComponentProps<typeof Kit.Overlay>) {
  // className is taken out of the props first; left in `rest`, it would replace the merged classes
  // instead of adding to them.
  return <Kit.Overlay className={mergeClassNames(DIALOG_OVERLAY_CLASSES, className)} {...rest} />;
}

/** A question that must be answered: it has no close button and a click beside it does nothing. */
export function AlertDialogContent({ className, children, ...rest }: ComponentProps<typeof Kit.Content>) {
  // The caller's own close handler goes into the hook, which returns the one to use. It is set
  // after {...rest} below, since the spread would otherwise put the caller's handler back in its
  // place.
  const { opener, onCloseAutoFocus } = useReturnedFocus(rest.onCloseAutoFocus);
  return (
    <AlertDialogPortal>
      <AlertDialogOverlay />
      <Kit.Content
        className={mergeClassNames(DIALOG_PANEL_CLASSES, className)}
        {...rest}
        onCloseAutoFocus={onCloseAutoFocus}
      >
        <OpenerNote opener={opener} />
        {children}
      </Kit.Content>
    </AlertDialogPortal>
  );
}

export function AlertDialogHeader({ className, ...rest }: ComponentProps<"div">) {
  return <div className={mergeClassNames(DIALOG_HEADER_CLASSES, className)} {...rest} />;
}

export function AlertDialogFooter({ className, ...rest }: ComponentProps<"div">) {
  return <div className={mergeClassNames(DIALOG_FOOTER_CLASSES, className)} {...rest} />;
}

export function AlertDialogTitle({ className, ...rest }: ComponentProps<typeof Kit.Title>) {
  return <Kit.Title className={mergeClassNames(DIALOG_TITLE_CLASSES, className)} {...rest} />;
}

export function AlertDialogDescription({ className, ...rest }: ComponentProps<typeof Kit.Description>) {
  return <Kit.Description className={mergeClassNames(DIALOG_DESCRIPTION_CLASSES, className)} {...rest} />;
}

export function AlertDialogAction({ className, ...rest }: ComponentProps<typeof Kit.Action>) {
  // Only className is passed, so the button has the default variant and size unless the caller's
  // classes override them.
  return <Kit.Action className={buttonVariants({ className })} {...rest} />;
}

export function AlertDialogCancel({ className, ...rest }: ComponentProps<typeof Kit.Cancel>) {
  // The top margin is for narrow screens and is gone from `sm` up. It is merged before className,
  // so a margin from the caller wins.
  return (
    <Kit.Cancel
      className={buttonVariants({
        variant: "outline",
        className: mergeClassNames("mt-2 sm:mt-0", className),
      })}
      {...rest}
    />
  );
}
