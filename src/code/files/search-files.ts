import type { FlatListing, TreeListingEntry } from "./tree-listing";

export const FILE_FINDER_RESULT_LIMIT = 100;

export interface FileSearch {
  results: readonly TreeListingEntry[];
  /** How many match, the ones beyond the limit included. */
  total: number;
}

const NO_FILES_FOUND: FileSearch = { results: [], total: 0 };

export function searchFiles({ entries, lowerCasePaths }: FlatListing, query: string): FileSearch {
  if (query.trim() === "") return NO_FILES_FOUND;
  const wanted = query.toLowerCase();
  const results: TreeListingEntry[] = [];
  let total = 0;
  entries.forEach((entry, index) => {
    if (!lowerCasePaths[index]?.includes(wanted)) return;
    total += 1;
    if (results.length < FILE_FINDER_RESULT_LIMIT) results.push(entry);
  });
  return { results, total };
}

/** The path in pieces: every second one is a place where the query was found. */
export function splitAtMatches(path: string, query: string): string[] {
  if (query === "") return [path];
  const escaped = query.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
  return path.split(new RegExp(`(${escaped})`, "giu"));
}
