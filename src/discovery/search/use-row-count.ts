import { useCallback, useEffect, useState } from "react";
import { useLocation } from "react-router";
import { PAGE_SIZE } from "./announcement-pages";

/** What the browser keeps for this place in its history; 0 for who is new here. */
function keptRows(): number {
  const rows: unknown = window.history.state?.rows;
  return typeof rows === "number" ? rows : 0;
}

interface RowCount {
  readonly count: number;
  /** How many rows people left here, and have come back to. */
  readonly countBefore: number;
  readonly showMore: () => void;
}

/** How many rows of the list show: as many as before for whoever comes back, and the first few for each new query. */
export function useRowCount(query: string): RowCount {
  const { key } = useLocation();
  const [countBefore] = useState(keptRows);
  const [growth, setGrowth] = useState({ query, count: Math.max(countBefore, PAGE_SIZE) });
  const count = growth.query === query ? growth.count : PAGE_SIZE;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each entry of the history has its own state
  useEffect(() => {
    if (keptRows() !== count) window.history.replaceState({ ...window.history.state, rows: count }, "");
  }, [key, count]);
  const showMore = useCallback(() => setGrowth({ query, count: count + PAGE_SIZE }), [query, count]);
  return { count, countBefore, showMore };
}
