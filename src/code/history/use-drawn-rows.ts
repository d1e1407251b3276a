import type { CSSProperties } from "react";
import { rem } from "@/ui/rem";
import { useGrowingCount } from "@/ui/use-growing-count";

/** More than a window holds. */
const ROWS_AT_A_TIME = { first: 40, step: 20 };

/** How many of the commits to draw so far. The style leaves room for the others, so that nothing below them moves. */
export function useDrawnRows(count: number, rowHeight: number): { drawn: number; style: CSSProperties } {
  const drawn = useGrowingCount(count, undefined, ROWS_AT_A_TIME);
  return { drawn, style: drawn < count ? { paddingBottom: rem((count - drawn) * rowHeight) } : {} };
}
