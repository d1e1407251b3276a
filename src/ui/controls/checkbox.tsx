/*
 * A checkbox with the app's look over Radix's, which handles the keys and shows the mark inside
 * when the box is checked.
 */
import { Check } from "lucide-react";
import { Checkbox as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { mergeClassNames } from "../class-names";

/**
 * The class peer lets a sibling that follows, such as a Label, dim itself while the box is
 * disabled.
 */
export function Checkbox({ className, ...rest }: ComponentProps<typeof Kit.Root>) {
  return (
    <Kit.Root
      className={mergeClassNames(
        "peer touch-target inline-flex size-4 shrink-0 items-center justify-center rounded-sm border border-line-strong bg-surface transition-colors hover:border-accent disabled:cursor-not-allowed disabled:opacity-50 data-[state=checked]:border-accent-fill data-[state=checked]:bg-accent-fill data-[state=checked]:text-on-accent max-md:size-5",
        className,
      )}
      {...rest}
    >
      <Kit.Indicator>
        <Check className="size-3.5 stroke-3" aria-hidden />
      </Kit.Indicator>
    </Kit.Root>
  );
}
