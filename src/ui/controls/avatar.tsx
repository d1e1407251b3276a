import { Avatar as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { mergeClassNames } from "../class-names";

export function Avatar({ className, ...rest }: ComponentProps<typeof Kit.Root>) {
  return (
    <Kit.Root
      className={mergeClassNames("relative flex size-10 shrink-0 overflow-hidden rounded-full", className)}
      {...rest}
    />
  );
}

/**
 * object-cover crops a picture that isn't square instead of distorting it.
 */
export function AvatarImage({ className, ...rest }: ComponentProps<typeof Kit.Image>) {
  return (
    <Kit.Image className={mergeClassNames("aspect-square size-full object-cover", className)} {...rest} />
  );
}

export function AvatarFallback({ className, ...rest }: ComponentProps<typeof Kit.Fallback>) {
  return (
    <Kit.Fallback
      className={mergeClassNames(
        "flex size-full items-center justify-center rounded-full bg-raised whitespace-nowrap text-muted",
        className,
      )}
      {...rest}
    />
  );
}
