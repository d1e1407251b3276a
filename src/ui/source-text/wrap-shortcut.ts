import type { KeyboardEvent } from "react";

/** Alt+Z. On a Mac that writes another character: there the place of the key tells. */
export function isWrapShortcut({ altKey, key, code }: KeyboardEvent): boolean {
  return altKey && (key.toLowerCase() === "z" || (code === "KeyZ" && !/^[a-z]$/i.test(key)));
}
