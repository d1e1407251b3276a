/*
 * Gives the toast of radix-ui its look and keeps its swipe from swallowing presses. A `Toast` has
 * to stand within `ToastProvider`, and the kit moves it into the list that `ToastViewport` draws.
 * Opening, closing and swiping are the kit's work: it sets `data-state`, `data-swipe` and the
 * swipe distances that the classes read.
 */
import { X } from "lucide-react";
import { Toast as Kit } from "radix-ui";
import type { ComponentProps, PointerEvent } from "react";
import { mergeClassNames } from "../class-names";

const VARIANTS = {
  default: "border-ink bg-ink text-page",
  destructive: "destructive border-danger bg-closed-soft text-ink",
  success: "border-open bg-open-soft text-ink",
} as const;

export type ToastLook = { variant?: keyof typeof VARIANTS };

/**
 * An absent variant falls back to "default", also when the caller passes `undefined` on, as
 * `Toast` does.
 */
function toastVariants({ variant = "default", className }: ToastLook & { className?: string } = {}) {
  return mergeClassNames(
    "group relative flex w-full animate-slide-in items-center justify-between gap-3 rounded-lg border p-3 pr-9 text-sm shadow-float data-[state=closed]:animate-slide-out data-[swipe=cancel]:translate-x-0 data-[swipe=cancel]:transition-transform data-[swipe=end]:translate-x-(--radix-toast-swipe-end-x) data-[swipe=move]:translate-x-(--radix-toast-swipe-move-x)",
    VARIANTS[variant],
    className,
  );
}

export const ToastProvider = Kit.Provider;

/**
 * On narrow screens the list lies along the top edge; from `sm` on it sits in the lower right
 * corner, at most 420px wide.
 */
export function ToastViewport({ className, ...rest }: ComponentProps<typeof Kit.Viewport>) {
  return (
    <Kit.Viewport
      className={mergeClassNames(
        "fixed top-0 right-0 z-100 flex max-h-dvh w-full flex-col gap-2 p-3 outline-none sm:top-auto sm:bottom-0 sm:max-w-[420px]",
        className,
      )}
      {...rest}
    />
  );
}

/** The kit would take a press during which the mouse moves a little for a swipe, and links and buttons would do nothing. */
function keepPress(event: PointerEvent): void {
  // `closest` also finds the button when the pointer is over an icon inside it. The kit skips its
  // own handler once the default is prevented; elsewhere on the toast a swipe still works.
  if (event.target instanceof Element && event.target.closest("a, button")) event.preventDefault();
}

/**
 * `rest` comes last, so a caller's own `onPointerMove` would replace `keepPress`.
 */
export function Toast({ variant, className, ...rest }: ComponentProps<typeof Kit.Root> & ToastLook) {
  return <Kit.Root className={toastVariants({ variant, className })} onPointerMove={keepPress} {...rest} />;
}

/**
 * Hidden until the toast is hovered or the button gets visible focus. Touch screens have no hover,
 * so there it is shown from the start.
 */
export function ToastClose({ className, ...rest }: ComponentProps<typeof Kit.Close>) {
  return (
    <Kit.Close
      toast-close=""
      aria-label="Close"
      className={mergeClassNames(
        "touch-target absolute top-2 right-2 inline-flex size-6 items-center justify-center rounded-md opacity-0 transition-opacity group-hover:opacity-70 hover:opacity-100 focus-visible:opacity-100 pointer-coarse:opacity-70",
        className,
      )}
      {...rest}
    >
      <X className="size-4" aria-hidden />
    </Kit.Close>
  );
}

export function ToastTitle({ className, ...rest }: ComponentProps<typeof Kit.Title>) {
  return <Kit.Title className={mergeClassNames("text-sm font-semibold", className)} {...rest} />;
}

export function ToastDescription({ className, ...rest }: ComponentProps<typeof Kit.Description>) {
  return <Kit.Description className={mergeClassNames("text-sm opacity-90", className)} {...rest} />;
}
