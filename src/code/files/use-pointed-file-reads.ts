import { useEffect, useMemo } from "react";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { languageForFilename } from "@/ui/source-text/file-language";
import type { TreeListingEntry } from "./tree-listing";

/** A pointer on its way elsewhere rests on no row for as long. */
const REST_MS = 60;

interface PointedFileReads {
  /** Somebody looks at this entry, or at none. */
  point: (entry: TreeListingEntry | undefined) => void;
  /** Waits for the file if it is being read. */
  finish: (entry: TreeListingEntry) => Promise<void>;
}

interface Pointed {
  path: string;
  reading?: Promise<unknown>;
  leaving: AbortController;
}

/** Reads the source file that somebody points at, so that it is there when they press. Other files may be large. */
export function startPointedFileReads(pool: GitServerPool | undefined): PointedFileReads {
  let pointed: Pointed | undefined;
  return {
    point: (entry) => {
      if (entry?.path === pointed?.path) return;
      pointed?.leaving.abort();
      pointed = undefined;
      // Each signed read may ask its reader for consent, and tells the servers who looks at what.
      if (!pool || pool.requiresSigningForReads || entry?.type !== "file") return;
      if (languageForFilename(entry.name) === "text") return;
      const now: Pointed = { path: entry.path, leaving: new AbortController() };
      pointed = now;
      const { signal } = now.leaving;
      setTimeout(() => {
        if (!signal.aborted) now.reading = pool.getBlob(entry.hash, signal).catch(() => undefined);
      }, REST_MS);
    },
    finish: async (entry) => {
      const now = pointed?.path === entry.path ? pointed : undefined;
      pointed = undefined;
      if (now?.reading) await now.reading;
      else now?.leaving.abort();
    },
  };
}

export function usePointedFileReads(pool: GitServerPool | undefined): PointedFileReads {
  const ahead = useMemo(() => startPointedFileReads(pool), [pool]);
  useEffect(() => () => ahead.point(undefined), [ahead]);
  return ahead;
}
