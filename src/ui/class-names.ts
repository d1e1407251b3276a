import { type ClassValue, clsx } from "clsx";
import { twMerge } from "tailwind-merge";

/** Joins class names; of two utilities that set the same thing the later one wins. */
export function mergeClassNames(...parts: ClassValue[]): string {
  return twMerge(clsx(parts));
}
