/*
 * Holds a flag that a timer takes back, with the timer's ref telling whether a mark is running.
 */
import { useCallback, useEffect, useRef, useState } from "react";

const COPIED_MS = 2000;

/** True for a while after `markCopied`; copying again meanwhile does not prolong it. */
export function useCopiedMark(durationMs = COPIED_MS) {
  const [copied, setCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);
  useEffect(
    () => () => {
      // Otherwise the timer would fire after unmounting.
      clearTimeout(timer.current);
      timer.current = undefined;
    },
    [],
  );
  const markCopied = useCallback(() => {
    if (timer.current !== undefined) return;
    setCopied(true);
    timer.current = setTimeout(() => {
      // Cleared first, since a leftover handle would block later marks.
      timer.current = undefined;
      setCopied(false);
    }, durationMs);
  }, [durationMs]);
  return { copied, markCopied };
}
