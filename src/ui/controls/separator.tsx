/*
 * Draws a line one pixel thick, lying or standing. It is decorative unless the caller says
 * otherwise, so screen readers pass over it.
 */
import { Separator as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { mergeClassNames } from "../class-names";

export function Separator({
  className,
  orientation = "horizontal",
  decorative = true,
  ...rest
}: ComponentProps<typeof Kit.Root>) {
  return (
    <Kit.Root
      orientation={orientation}
      decorative={decorative}
      className={mergeClassNames(
        "shrink-0 bg-line",
        orientation === "horizontal" ? "h-px w-full" : "w-px self-stretch",
        className,
      )}
      {...rest}
    />
  );
}
