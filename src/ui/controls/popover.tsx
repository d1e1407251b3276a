import { Popover as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { mergeClassNames } from "../class-names";

/** The look of everything that floats above the page: popovers, menus and lists. */
export const FLOATING_CLASSES =
  "z-50 animate-appear rounded-lg border bg-surface text-ink shadow-float outline-none";

export const Popover = Kit.Root;
export const PopoverTrigger = Kit.Trigger;
export const PopoverAnchor = Kit.Anchor;
export const PopoverClose = Kit.Close;

export function PopoverContent({
  className,
  align = "center",
  sideOffset = 4,
  ...rest
}: ComponentProps<typeof Kit.Content>) {
  return (
    <Kit.Portal>
      <Kit.Content
        align={align}
        sideOffset={sideOffset}
        collisionPadding={8}
        className={mergeClassNames(FLOATING_CLASSES, "w-72 p-3", className)}
        {...rest}
      />
    </Kit.Portal>
  );
}
