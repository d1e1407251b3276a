/*
 * Floating panels over Radix's popover. When a panel is attached, its ref callback sees to its
 * name and then hands it to the caller's ref; when it closes, unlessWriting wraps the handler that
 * deals with the focus.
 */
import { Popover as Kit } from "radix-ui";
import { type ComponentProps, useCallback } from "react";
import { FLOATING_CLASSES, mergeClassNames } from "../class-names";
import { unlessWriting } from "./returned-focus";

export const Popover = Kit.Root;
export const PopoverTrigger = Kit.Trigger;
export const PopoverAnchor = Kit.Anchor;

/** A popover is a dialog, and a dialog needs a name: unless the caller gives one, it is that of the trigger. */
function nameByTrigger(content: HTMLElement | null): void {
  if (!content || content.hasAttribute("aria-label") || content.hasAttribute("aria-labelledby")) return;
  // Radix puts the panel's id into the trigger's aria-controls. If no element carries it, the
  // panel stays unnamed.
  const trigger = document.querySelector(`[aria-controls="${content.id}"]`);
  if (!trigger) return;
  // An id that the trigger already has is kept, as a label may point to it.
  trigger.id ||= `${content.id}-trigger`;
  content.setAttribute("aria-labelledby", trigger.id);
}

export function PopoverContent({
  ref,
  className,
  align = "center",
  sideOffset = 4,
  ...rest
}: ComponentProps<typeof Kit.Content>) {
  // Kept the same while ref is, since React detaches and attaches again for a new function.
  const named = useCallback(
    (content: HTMLDivElement | null) => {
      nameByTrigger(content);
      // Returned, so that a cleanup function from the caller's ref reaches React.
      if (typeof ref === "function") return ref(content);
      if (ref) ref.current = content;
    },
    [ref],
  );
  return (
    <Kit.Portal>
      <Kit.Content
        ref={named}
        align={align}
        sideOffset={sideOffset}
        collisionPadding={8}
        className={mergeClassNames(FLOATING_CLASSES, "w-72 p-3", className)}
        {...rest}
        onCloseAutoFocus={unlessWriting(rest.onCloseAutoFocus)}
      />
    </Kit.Portal>
  );
}
