/*
 * Draws toggle buttons in a group with one common look. `ToggleGroup` puts its `variant` and
 * `size` into a context, each `ToggleGroupItem` reads them there, and `toggleVariants` turns the
 * result into classes. Which items are on is the kit's matter and shows through `data-state`.
 */
import { ToggleGroup as Kit } from "radix-ui";
import { type ComponentProps, createContext, useContext } from "react";
import { mergeClassNames } from "../class-names";

const VARIANTS = {
  default: "border-transparent",
  outline: "border-line",
} as const;

const SIZES = {
  default: "h-8 min-w-8 px-2.5 text-sm max-md:h-11 max-md:min-w-11",
  sm: "touch-target h-7 min-w-7 px-2 text-xs max-md:h-9 max-md:min-w-9",
  lg: "h-10 min-w-10 px-3 text-base max-md:h-12",
} as const;

type ToggleLook = { variant?: keyof typeof VARIANTS; size?: keyof typeof SIZES };

/**
 * The defaults also apply to an explicit `undefined`, which is what an item passes when neither it
 * nor its group chose.
 */
export function toggleVariants({
  variant = "default",
  size = "default",
  className,
}: ToggleLook & { className?: string } = {}) {
  return mergeClassNames(
    "inline-flex items-center justify-center gap-1.5 rounded-md border font-medium text-muted transition-colors duration-100 hover:bg-raised hover:text-ink disabled:pointer-events-none disabled:opacity-50 data-[state=on]:bg-accent-soft data-[state=on]:text-accent [&_svg]:size-4 [&_svg]:shrink-0",
    VARIANTS[variant],
    SIZES[size],
    className,
  );
}

/**
 * Empty fields mean that the group has no preference, which leaves the choice to the item.
 */
const GroupLook = createContext<ToggleLook>({});

/** Its `variant` and `size` hold for all its items. */
export function ToggleGroup({
  variant,
  size,
  className,
  children,
  ...rest
}: ComponentProps<typeof Kit.Root> & ToggleLook) {
  return (
    <Kit.Root className={mergeClassNames("flex items-center gap-1", className)} {...rest}>
      <GroupLook value={{ variant, size }}>{children}</GroupLook>
    </Kit.Root>
  );
}

export function ToggleGroupItem({
  variant,
  size,
  className,
  ...rest
}: ComponentProps<typeof Kit.Item> & ToggleLook) {
  // The group wins over the item: with "sm" on the group and "lg" on the item the result is "sm".
  // If the group names no size, the item's "lg" holds.
  const group = useContext(GroupLook);
  return (
    <Kit.Item
      className={toggleVariants({ variant: group.variant ?? variant, size: group.size ?? size, className })}
      {...rest}
    />
  );
}
