/*
 * Dresses the select of radix-ui in the classes of this interface. The parts find each other
 * through the context of `Select`, which holds the open state and the value, so trigger and
 * content have to stand inside it and items inside the content. The content is drawn through a
 * portal, out of reach of any clipping around the trigger. Closing it passes through
 * `unlessWriting`, so that the returning focus doesn't interrupt somebody who types.
 */
import { Check, ChevronDown, ChevronUp } from "lucide-react";
import { Select as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { FLOATING_CLASSES, mergeClassNames } from "../class-names";
import { unlessWriting } from "./returned-focus";

export const Select = Kit.Root;
export const SelectGroup = Kit.Group;
export const SelectValue = Kit.Value;

/**
 * The arrow comes after the children, and a long value is cut to one line, so the trigger keeps
 * its height.
 */
export function SelectTrigger({ className, children, ...rest }: ComponentProps<typeof Kit.Trigger>) {
  return (
    <Kit.Trigger
      className={mergeClassNames(
        "flex h-8 w-full items-center justify-between gap-2 rounded-md border border-line-strong/60 bg-surface px-2.5 text-left text-sm text-ink transition-colors duration-100 hover:border-line-strong disabled:cursor-not-allowed disabled:bg-raised disabled:opacity-60 data-[placeholder]:text-muted max-md:h-11 max-md:text-base [&>span]:line-clamp-1",
        className,
      )}
      {...rest}
    >
      {children}
      <Kit.Icon asChild>
        <ChevronDown className="size-4 shrink-0 opacity-50" aria-hidden />
      </Kit.Icon>
    </Kit.Trigger>
  );
}

/**
 * The kit draws this only while there are items above the visible part; the button below works the
 * same way for the other end.
 */
function SelectScrollUpButton({ className, ...rest }: ComponentProps<typeof Kit.ScrollUpButton>) {
  return (
    <Kit.ScrollUpButton className={mergeClassNames("flex justify-center py-1", className)} {...rest}>
      <ChevronUp className="size-4" aria-hidden />
    </Kit.ScrollUpButton>
  );
}

function SelectScrollDownButton({ className, ...rest }: ComponentProps<typeof Kit.ScrollDownButton>) {
  return (
    <Kit.ScrollDownButton className={mergeClassNames("flex justify-center py-1", className)} {...rest}>
      <ChevronDown className="size-4" aria-hidden />
    </Kit.ScrollDownButton>
  );
}

/**
 * `onCloseAutoFocus` is set after `rest` on purpose: the spread would otherwise put the caller's
 * handler in place of the guarded one, which calls it anyway. In the "popper" position the height
 * also heeds the room that is left: with 300px free, min(24rem, 300px) gives 300px. The list is
 * then at least as wide as its trigger.
 */
export function SelectContent({
  className,
  children,
  position = "popper",
  ...rest
}: ComponentProps<typeof Kit.Content>) {
  return (
    <Kit.Portal>
      <Kit.Content
        position={position}
        collisionPadding={8}
        className={mergeClassNames(
          FLOATING_CLASSES,
          "max-h-96 min-w-32 overflow-hidden",
          position === "popper" &&
            "max-h-[min(24rem,var(--radix-select-content-available-height))] data-[side=bottom]:translate-y-1 data-[side=left]:-translate-x-1 data-[side=right]:translate-x-1 data-[side=top]:-translate-y-1",
          className,
        )}
        {...rest}
        onCloseAutoFocus={unlessWriting(rest.onCloseAutoFocus)}
      >
        <SelectScrollUpButton />
        <Kit.Viewport
          className={mergeClassNames("p-1", position === "popper" && "min-w-(--radix-select-trigger-width)")}
        >
          {children}
        </Kit.Viewport>
        <SelectScrollDownButton />
      </Kit.Content>
    </Kit.Portal>
  );
}

/**
 * The check mark has a fixed place in the left padding, so choosing an item doesn't shift its
 * text. Only what stands in `ItemText` is repeated in the trigger, which is why the mark stays
 * outside it.
 */
export function SelectItem({ className, children, ...rest }: ComponentProps<typeof Kit.Item>) {
  return (
    <Kit.Item
      className={mergeClassNames(
        "relative flex min-h-8 cursor-default items-center rounded-sm py-1 pr-3 pl-8 text-sm outline-none select-none data-[disabled]:pointer-events-none data-[disabled]:opacity-50 data-[highlighted]:bg-raised max-md:min-h-11 max-md:text-base",
        className,
      )}
      {...rest}
    >
      <span className="absolute left-2 flex size-4 items-center justify-center">
        <Kit.ItemIndicator>
          <Check className="size-4" aria-hidden />
        </Kit.ItemIndicator>
      </span>
      <Kit.ItemText>{children}</Kit.ItemText>
    </Kit.Item>
  );
}

/**
 * Has to stand inside a `SelectGroup`: the kit ties the label to its group and throws without one.
 */
export function SelectLabel({ className, ...rest }: ComponentProps<typeof Kit.Label>) {
  return (
    <Kit.Label
      className={mergeClassNames("px-2 pt-1.5 pb-1 text-xs font-medium text-muted", className)}
      {...rest}
    />
  );
}

/**
 * The negative side margins cancel the padding of the viewport, so the line reaches both edges.
 */
export function SelectSeparator({ className, ...rest }: ComponentProps<typeof Kit.Separator>) {
  return <Kit.Separator className={mergeClassNames("-mx-1 my-1 h-px bg-line", className)} {...rest} />;
}
