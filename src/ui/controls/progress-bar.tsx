/*
 * A bar filled by sliding a full-width strip to the left by the part that is missing.
 */
import { Progress as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { mergeClassNames } from "../class-names";

export function ProgressBar({ value, className, ...rest }: ComponentProps<typeof Kit.Root>) {
  // No value counts as 0, and the rest is held between 0 and 100: 130 gives 100, while 30 moves
  // the strip by -70%.
  const percent = Math.min(100, Math.max(0, value ?? 0));
  return (
    <Kit.Root
      value={percent}
      className={mergeClassNames("relative h-1.5 w-full overflow-hidden rounded-full bg-raised", className)}
      {...rest}
    >
      <Kit.Indicator
        className="size-full bg-accent-fill transition-transform"
        style={{ transform: `translateX(-${100 - percent}%)` }}
      />
    </Kit.Root>
  );
}
