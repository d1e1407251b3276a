/*
 * Cards shown while their trigger is hovered or reached by keyboard, drawn in a portal so that
 * containers don't clip them.
 */
import { HoverCard as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { FLOATING_CLASSES, mergeClassNames } from "../class-names";
import { onlyByKeyboard } from "./reached-by-keyboard";

export const HoverCard = Kit.Root;

/**
 * onFocus is taken out of rest: left there, it would replace the wrapped handler, and focus given
 * by a dialog could open the card.
 */
export function HoverCardTrigger({ onFocus, ...rest }: ComponentProps<typeof Kit.Trigger>) {
  return <Kit.Trigger onFocus={onlyByKeyboard(onFocus)} {...rest} />;
}

export function HoverCardContent({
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
        className={mergeClassNames(FLOATING_CLASSES, "w-64 p-3", className)}
        {...rest}
      />
    </Kit.Portal>
  );
}
