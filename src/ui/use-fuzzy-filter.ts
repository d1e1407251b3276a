import Fuse, { type IFuseOptions } from "fuse.js";
import { useMemo } from "react";

/** The items that match the query, best match first; all of them for a blank query. Memoise `items` and `options`. */
export function useFuzzyFilter<T>(items: readonly T[], query: string, options: IFuseOptions<T>): readonly T[];
export function useFuzzyFilter<T>(
  items: readonly T[] | undefined,
  query: string,
  options: IFuseOptions<T>,
): readonly T[] | undefined;
export function useFuzzyFilter<T>(
  items: readonly T[] | undefined,
  query: string,
  options: IFuseOptions<T>,
): readonly T[] | undefined {
  const wanted = query.trim();
  const searching = wanted !== "";
  const index = useMemo(
    () => (searching && items ? new Fuse(items, options) : undefined),
    [items, options, searching],
  );
  return useMemo(
    () => (index ? index.search(wanted).map((match) => match.item) : items),
    [index, wanted, items],
  );
}
