/*
 * Menus in the app's look over Radix's, which opens them and moves the highlight. The rows share
 * one set of classes, and checkbox and radio rows add room on the left for their mark.
 * DropdownMenuContent draws the panel in a portal and passes the closing handler through
 * unlessWriting, so that the focus isn't taken from a field that someone has moved on to.
 */
import { Check, Circle } from "lucide-react";
import { DropdownMenu as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { FLOATING_CLASSES, mergeClassNames } from "../class-names";
import { unlessWriting } from "./returned-focus";

/**
 * Radix gives the room left on the screen in this variable, and a longer menu scrolls.
 */
const PANEL =
  "max-h-(--radix-dropdown-menu-content-available-height) min-w-36 overflow-y-auto overscroll-contain p-1";
/**
 * An icon gets the usual size and muted colour if it has no size- or text- class of its own. The
 * rules reach direct children alone, so the marks of checkbox and radio rows, which sit in a span,
 * are left out.
 */
const ROW =
  "relative flex min-h-8 cursor-default items-center gap-2 rounded-sm px-2 py-1 text-sm outline-none select-none data-[disabled]:pointer-events-none data-[disabled]:opacity-50 data-[highlighted]:bg-raised max-md:min-h-11 max-md:text-base [&>svg]:shrink-0 [&>svg:not([class*='size-'])]:size-4 [&>svg:not([class*='text-'])]:text-muted";
/**
 * The mark starts 2 units in and is 4 wide, which leaves a gap of 2 before the text at 8.
 */
const CHECKABLE_ROW = "pl-8";

export const DropdownMenu = Kit.Root;
export const DropdownMenuTrigger = Kit.Trigger;
export const DropdownMenuGroup = Kit.Group;
export const DropdownMenuRadioGroup = Kit.RadioGroup;

export function DropdownMenuContent({
  className,
  sideOffset = 4,
  ...rest
}: ComponentProps<typeof Kit.Content>) {
  // The wrapped closing handler stands after the spread, or the caller's would replace it. The
  // collision padding stands before it and can be changed.
  return (
    <Kit.Portal>
      <Kit.Content
        sideOffset={sideOffset}
        collisionPadding={8}
        className={mergeClassNames(FLOATING_CLASSES, PANEL, className)}
        {...rest}
        onCloseAutoFocus={unlessWriting(rest.onCloseAutoFocus)}
      />
    </Kit.Portal>
  );
}

/**
 * indented lines a plain row up with checkable ones in the same menu. It is taken out of rest, so
 * it isn't passed on to Radix.
 */
export function DropdownMenuItem({
  className,
  indented = false,
  ...rest
}: ComponentProps<typeof Kit.Item> & { indented?: boolean }) {
  return <Kit.Item className={mergeClassNames(ROW, indented && CHECKABLE_ROW, className)} {...rest} />;
}

export function DropdownMenuCheckboxItem({
  className,
  children,
  ...rest
}: ComponentProps<typeof Kit.CheckboxItem>) {
  return (
    <Kit.CheckboxItem className={mergeClassNames(ROW, CHECKABLE_ROW, className)} {...rest}>
      <span className="absolute left-2 flex size-4 items-center justify-center">
        <Kit.ItemIndicator>
          <Check className="size-4" aria-hidden />
        </Kit.ItemIndicator>
      </span>
      {children}
    </Kit.CheckboxItem>
  );
}

export function DropdownMenuRadioItem({
  className,
  children,
  ...rest
}: ComponentProps<typeof Kit.RadioItem>) {
  return (
    <Kit.RadioItem className={mergeClassNames(ROW, CHECKABLE_ROW, className)} {...rest}>
      <span className="absolute left-2 flex size-4 items-center justify-center">
        <Kit.ItemIndicator>
          <Circle className="size-2 fill-current" aria-hidden />
        </Kit.ItemIndicator>
      </span>
      {children}
    </Kit.RadioItem>
  );
}

export function DropdownMenuLabel({ className, ...rest }: ComponentProps<typeof Kit.Label>) {
  return (
    <Kit.Label
      className={mergeClassNames("px-2 pt-1.5 pb-1 text-xs font-medium text-muted", className)}
      {...rest}
    />
  );
}

/**
 * The negative margins cancel the panel's padding, so the line runs from edge to edge.
 */
export function DropdownMenuSeparator({ className, ...rest }: ComponentProps<typeof Kit.Separator>) {
  return <Kit.Separator className={mergeClassNames("-mx-1 my-1 h-px bg-line", className)} {...rest} />;
}
