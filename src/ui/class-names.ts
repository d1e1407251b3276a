import { type ClassValue, clsx } from "clsx";
import { extendTailwindMerge } from "tailwind-merge";

/** The names that the theme file adds to those of the framework. */
const merge = extendTailwindMerge({
  extend: { theme: { shadow: ["float"], animate: ["appear", "fade-in", "slide-in", "slide-out"] } },
});

/** Joins class names; of two utilities that set the same thing the later one wins. */
export function mergeClassNames(...parts: ClassValue[]): string {
  return merge(clsx(parts));
}

/** The look of everything that floats above the page: popovers, menus and lists. */
export const FLOATING_CLASSES =
  "z-50 animate-appear rounded-lg border bg-surface text-ink shadow-float outline-none";
