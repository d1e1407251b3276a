/*
 * A form label that dims when a disabled control marked as peer stands before it among the same
 * siblings.
 */
import { Label as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { mergeClassNames } from "../class-names";

export function Label({ className, ...rest }: ComponentProps<typeof Kit.Root>) {
  return (
    <Kit.Root
      className={mergeClassNames(
        "block text-sm font-medium peer-disabled:cursor-not-allowed peer-disabled:opacity-60",
        className,
      )}
      {...rest}
    />
  );
}
