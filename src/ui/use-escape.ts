import { useEffect, useEffectEvent } from "react";

/** Hears of Escape wherever the focus is, as long as there is something to end. */
export function useEscape(isOpen: boolean, onEscape: () => void): void {
  const end = useEffectEvent(onEscape);
  useEffect(() => {
    if (!isOpen) return;
    // A dialog or a list that it closes has taken the key.
    const listen = ({ key, defaultPrevented }: KeyboardEvent) =>
      key === "Escape" && !defaultPrevented && end();
    document.addEventListener("keydown", listen);
    return () => document.removeEventListener("keydown", listen);
  }, [isOpen]);
}
