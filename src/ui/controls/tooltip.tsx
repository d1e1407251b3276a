/*
 * Styles the tooltip of radix-ui and draws its content through a portal, above what surrounds the
 * trigger.
 */
import { Tooltip as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { mergeClassNames } from "../class-names";
import { onlyByKeyboard } from "./reached-by-keyboard";

export const TooltipProvider = Kit.Provider;
export const Tooltip = Kit.Root;

/**
 * `onFocus` is taken out of `rest` so that it passes through `onlyByKeyboard`; left there, the
 * spread would put the bare handler back.
 */
export function TooltipTrigger({ onFocus, ...rest }: ComponentProps<typeof Kit.Trigger>) {
  return <Kit.Trigger onFocus={onlyByKeyboard(onFocus)} {...rest} />;
}

export function TooltipContent({ className, sideOffset = 4, ...rest }: ComponentProps<typeof Kit.Content>) {
  return (
    <Kit.Portal>
      <Kit.Content
        sideOffset={sideOffset}
        collisionPadding={8}
        className={mergeClassNames(
          "z-50 max-w-80 animate-appear rounded-sm bg-ink px-2 py-1 text-xs text-page",
          className,
        )}
        {...rest}
      />
    </Kit.Portal>
  );
}
