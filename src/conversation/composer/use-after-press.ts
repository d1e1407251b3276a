import { useEffect, useEffectEvent, useRef } from "react";

/**
 * Gives what a field does when it is left. While something is being pressed, that waits until the press has met what it
 * is meant for: a field that grows would push it away from under the pointer.
 */
export function useAfterPress(work: () => void): () => void {
  const press = useRef<"none" | "held" | "awaited">("none");
  const end = useEffectEvent(() => {
    const isAwaited = press.current === "awaited";
    press.current = "none";
    if (isAwaited) work();
  });
  useEffect(() => {
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    const begin = () => {
      press.current = "held";
    };
    window.addEventListener("mousedown", begin, options); // touch screens tell of a tap in this way, too
    window.addEventListener("click", () => end(), options); // before whatever was clicked hears of it
    window.addEventListener("mouseup", () => setTimeout(() => end()), options); // not every press ends in a click
    return () => listening.abort();
  }, []);
  return () => {
    if (press.current === "none") work();
    else press.current = "awaited";
  };
}
