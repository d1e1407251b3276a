/*
 * Draws a multi-line field in the shared field look; the browser takes the writing direction from
 * its text.
 */
import type { ComponentProps } from "react";
import { mergeClassNames } from "../class-names";
import { FIELD_CLASSES } from "./input";

export function Textarea({ className, ...rest }: ComponentProps<"textarea">) {
  return (
    <textarea dir="auto" className={mergeClassNames(FIELD_CLASSES, "min-h-20 py-1.5", className)} {...rest} />
  );
}
