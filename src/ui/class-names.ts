import { type ClassValue, clsx } from "clsx";
import { mergeUtilities } from "./utility-groups";

/** Joins class names; of two utilities in different parts that set the same thing the later one wins. */
export function mergeClassNames(...parts: ClassValue[]): string {
  const given = parts.filter(Boolean);
  return given.length > 1 ? mergeUtilities(clsx(given)) : clsx(given);
}

/** The look of everything that floats above the page: popovers, menus and lists. */
export const FLOATING_CLASSES =
  "z-50 animate-appear rounded-lg border bg-surface text-ink shadow-float outline-none";
