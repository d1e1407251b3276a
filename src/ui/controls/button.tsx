/*
 * Provides the button and, through buttonVariants, its look for other elements. Classes are merged
 * in the order base, variant, size, caller, so the later ones win where they conflict. Button
 * renders either a real button element, which can show a busy state, or the child it was given,
 * styled as a button.
 */
import { LoaderCircle } from "lucide-react";
import { Slot } from "radix-ui";
import type { ComponentProps, MouseEvent } from "react";
import { mergeClassNames } from "../class-names";

/**
 * The transparent border takes up the same room as the visible one of the outline variant, so both
 * have equal sizes.
 */
const BASE =
  "inline-flex shrink-0 items-center justify-center gap-1.5 rounded-md border border-transparent font-medium whitespace-nowrap select-none transition-colors duration-100 disabled:pointer-events-none disabled:opacity-50 aria-disabled:pointer-events-none aria-disabled:opacity-50 [&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg:not([class*='size-'])]:size-4";

const VARIANTS = {
  default: "bg-accent-fill text-on-accent hover:bg-accent-fill-hover active:brightness-90",
  destructive: "bg-danger-fill text-on-accent hover:bg-danger-fill-hover active:brightness-90",
  outline: "border-line bg-surface text-ink hover:border-line-strong hover:bg-raised active:bg-pressed",
  secondary: "bg-raised text-ink hover:bg-pressed active:brightness-95",
  ghost: "text-ink hover:bg-raised active:bg-pressed",
  link: "text-accent underline-offset-4 hover:underline",
} as const;

const SIZES = {
  default: "h-8 px-3 text-sm max-md:h-11 max-md:px-4 max-md:text-base",
  sm: "touch-target h-7 px-2 text-xs max-md:h-9 max-md:px-3 max-md:text-sm",
  lg: "h-10 px-5 text-base max-md:h-12",
  icon: "size-8 text-sm max-md:size-11",
} as const;

/** For a label that is longer than a phone is wide where text is large. */
export const LONG_LABEL_CLASSES =
  "max-w-full shrink max-md:h-auto max-md:min-h-11 max-md:py-1 max-md:whitespace-normal";

type ButtonLook = { variant?: keyof typeof VARIANTS; size?: keyof typeof SIZES; className?: string };

export function buttonVariants({ variant = "default", size = "default", className }: ButtonLook = {}) {
  return mergeClassNames(BASE, VARIANTS[variant], SIZES[size], className);
}

/** Browsers take the focus from a disabled button: whoever pressed it by keyboard would lose their place. */
const WAITING = {
  disabled: false,
  "aria-disabled": true,
  "aria-busy": true,
  onClick(event: MouseEvent) {
    // aria-disabled alone blocks nothing. Cancelling the click also keeps a submit button from
    // sending its form, even by Enter in a field, as browsers then click that button.
    event.preventDefault();
    // Keeps click handlers on surrounding elements from reacting to a waiting button.
    event.stopPropagation();
  },
};

/** While `busy`, the button does nothing, and shows a spinner in the place of its own icon. */
export function Button({
  variant,
  size,
  className,
  asChild = false,
  busy = false,
  disabled,
  children,
  ...rest
}: ComponentProps<"button"> & ButtonLook & { asChild?: boolean; busy?: boolean }) {
  const classes = buttonVariants({ variant, size, className });
  if (asChild) {
    // Slot puts the classes and the remaining props on the single child, so a link, for example,
    // can look like a button.
    return (
      <Slot.Root className={classes} {...rest}>
        {children}
      </Slot.Root>
    );
  }
  // The order of the props matters. `rest` follows type, so a caller can ask for "submit"; WAITING
  // comes last, so while busy its onClick and `disabled: false` replace the caller's. The added
  // class hides direct svg children except the spinner.
  return (
    <button
      type="button"
      className={mergeClassNames(classes, busy && "[&>svg:not([data-spinner])]:hidden")}
      disabled={disabled}
      {...rest}
      {...(busy && WAITING)}
    >
      {busy && <LoaderCircle data-spinner className="animate-spin" aria-hidden />}
      {children}
    </button>
  );
}
