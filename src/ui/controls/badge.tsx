/*
 * Draws a small rounded label. badgeVariants builds the classes by itself, so another element can
 * take on the same look without using Badge.
 */
import type { ComponentProps } from "react";
import { mergeClassNames } from "../class-names";

const VARIANTS = {
  default: "bg-accent-soft text-accent",
  secondary: "bg-raised text-muted",
  destructive: "bg-closed-soft text-danger",
  outline: "border-line text-muted",
} as const;

type BadgeLook = { variant?: keyof typeof VARIANTS; className?: string };

/**
 * className is merged last and so beats the variant. An undefined variant, as Badge may pass,
 * falls back to "default".
 */
export function badgeVariants({ variant = "default", className }: BadgeLook = {}) {
  return mergeClassNames(
    "inline-flex max-w-full items-center gap-1 rounded-full border border-transparent px-2 text-xs font-medium whitespace-nowrap tabular-nums [&>svg]:size-3 [&>svg]:shrink-0",
    VARIANTS[variant],
    className,
  );
}

export function Badge({ variant, className, ...rest }: ComponentProps<"span"> & BadgeLook) {
  return <span className={badgeVariants({ variant, className })} {...rest} />;
}
