import type { TreeListingEntry } from "./tree-listing";

export const FILE_FINDER_RESULT_LIMIT = 100;

export interface FileSearch {
  results: readonly TreeListingEntry[];
  /** How many match, the ones beyond the limit included. */
  total: number;
}

export const NO_FILES_FOUND: FileSearch = { results: [], total: 0 };

/** Prepares a listing once, so that each key press only has to look. */
export function makeFileSearch(entries: readonly TreeListingEntry[]): (query: string) => FileSearch {
  const paths = entries.map(({ path }) => path.toLowerCase());
  return (query) => {
    if (query.trim() === "") return NO_FILES_FOUND;
    const wanted = query.toLowerCase();
    const results: TreeListingEntry[] = [];
    let total = 0;
    entries.forEach((entry, index) => {
      if (!paths[index]?.includes(wanted)) return;
      total += 1;
      if (results.length < FILE_FINDER_RESULT_LIMIT) results.push(entry);
    });
    return { results, total };
  };
}

/** The path in pieces: every second one is a place where the query was found. */
export function splitAtMatches(path: string, query: string): string[] {
  if (query === "") return [path];
  const escaped = query.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
  return path.split(new RegExp(`(${escaped})`, "giu"));
}
