import type { ComponentProps } from "react";
import { mergeClassNames } from "../class-names";

const VARIANTS = {
  default: "border-line text-ink",
  destructive: "border-danger/50 bg-closed-soft text-danger [&>svg]:text-danger",
} as const;

/**
 * A notice in the page. When it begins with an icon, the rest stands beside it. That mustn't be said as "all after the
 * icon": with a rule for any element after another, browsers style a whole list anew for each row that joins it.
 */
export function Alert({
  variant = "default",
  className,
  ...rest
}: ComponentProps<"div"> & { variant?: keyof typeof VARIANTS }) {
  return (
    <div
      role="alert"
      data-variant={variant}
      className={mergeClassNames(
        "group/alert relative w-full rounded-lg border bg-surface px-4 py-3 text-sm [&>svg]:absolute [&>svg]:top-3.5 [&>svg]:left-4 [&>svg]:size-4 has-[>svg]:pl-11",
        VARIANTS[variant],
        className,
      )}
      {...rest}
    />
  );
}

export function AlertTitle({ className, children, ...rest }: ComponentProps<"h5">) {
  return (
    <h5 className={mergeClassNames("font-medium", className)} {...rest}>
      {children}
    </h5>
  );
}

export function AlertDescription({ className, ...rest }: ComponentProps<"div">) {
  return (
    <div
      className={mergeClassNames("text-sm group-data-[variant=default]/alert:text-muted", className)}
      {...rest}
    />
  );
}
