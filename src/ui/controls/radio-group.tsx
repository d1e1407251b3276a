/*
 * Radio buttons in the app's look. Radix ties the items of a group together and moves between them
 * by arrow keys, so an item needs a RadioGroup around it.
 */
import { RadioGroup as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { mergeClassNames } from "../class-names";

export function RadioGroup({ className, ...rest }: ComponentProps<typeof Kit.Root>) {
  return <Kit.Root className={mergeClassNames("grid gap-2", className)} {...rest} />;
}

/**
 * The dot is drawn while the item is chosen. As with Checkbox, peer lets a label that follows
 * react to a disabled item.
 */
export function RadioGroupItem({ className, ...rest }: ComponentProps<typeof Kit.Item>) {
  return (
    <Kit.Item
      className={mergeClassNames(
        "peer touch-target inline-flex size-4 shrink-0 items-center justify-center rounded-full border border-line-strong bg-surface transition-colors hover:border-accent disabled:cursor-not-allowed disabled:opacity-50 data-[state=checked]:border-accent-fill max-md:size-5",
        className,
      )}
      {...rest}
    >
      <Kit.Indicator className="size-2 rounded-full bg-accent-fill max-md:size-2.5" />
    </Kit.Item>
  );
}
