import { type ClassValue, clsx } from "clsx";
import { mergeUtilities } from "./utility-groups";

/** Joins class names; of two utilities that set the same thing the later one wins. */
export function mergeClassNames(...parts: ClassValue[]): string {
  return mergeUtilities(clsx(parts));
}

/** The look of everything that floats above the page: popovers, menus and lists. */
export const FLOATING_CLASSES =
  "z-50 animate-appear rounded-lg border bg-surface text-ink shadow-float outline-none";
