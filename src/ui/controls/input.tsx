import type { ComponentProps } from "react";
import { mergeClassNames } from "../class-names";

/** What every field that takes typed text looks like. On phones the type is 16 px, or browsers zoom in on focus. */
export const FIELD_CLASSES =
  "w-full min-w-0 rounded-md border border-line-strong/60 bg-surface px-2.5 text-base text-ink transition-colors duration-100 placeholder:text-muted hover:border-line-strong focus-visible:border-accent focus-visible:outline-1 focus-visible:outline-offset-0 disabled:cursor-not-allowed disabled:bg-raised disabled:opacity-60 aria-invalid:border-danger max-md:text-lg";

/** Chromium on Linux cuts the underscores off its usual monospaced type where that is 14 px high. */
const MONOSPACED = "md:[&.font-mono]:text-sm";

export function Input({ className, ...rest }: ComponentProps<"input">) {
  return (
    <input
      dir="auto"
      className={mergeClassNames(
        FIELD_CLASSES,
        "h-8 max-md:h-11 file:mr-3 file:border-0 file:bg-transparent file:text-sm file:font-medium",
        MONOSPACED,
        className,
      )}
      {...rest}
    />
  );
}
