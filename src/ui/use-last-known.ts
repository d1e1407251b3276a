import { useLayoutEffect, useRef } from "react";

/**
 * The value, or what it was last while another one of the same subject is awaited: what is only replaced doesn't leave
 * the page meanwhile.
 */
export function useLastKnown<T>(
  value: T | undefined,
  isAwaited: boolean,
  subject: readonly unknown[],
): T | undefined {
  const last = useRef<{ value: T | undefined; subject: readonly unknown[] }>(undefined);
  useLayoutEffect(() => {
    if (!isAwaited) last.current = { value, subject };
  });
  const isSame = last.current?.subject.every((part, index) => part === subject[index]);
  return isAwaited && isSame ? last.current?.value : value;
}
