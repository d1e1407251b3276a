import type { ComponentProps } from "react";
import { mergeClassNames } from "../class-names";
import { Button } from "../controls/button";

/** A button in the colours of the toast that it stands on. */
export function ToastButton({ className, ...rest }: ComponentProps<typeof Button>) {
  return (
    <Button
      variant="outline"
      size="sm"
      className={mergeClassNames(
        "border-current/30 bg-transparent text-current hover:bg-current/10",
        className,
      )}
      {...rest}
    />
  );
}
