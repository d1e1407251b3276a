import { useCallback, useEffect, useRef, useState } from "react";
import { useLocation, useNavigate } from "react-router";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { downloadBlobIfBinary } from "./download-blob";
import type { TreeListingEntry } from "./tree-listing";

/**
 * Opens entries of the shown commit, and saves the files that no page can show. While it is found out which of these a
 * file is, it is the busy one; whoever leaves it or goes elsewhere meanwhile stays there.
 */
export function useOpenEntry(pool: GitServerPool | undefined, onEnd?: () => void) {
  const navigate = useNavigate();
  const { key: visit } = useLocation();
  const [busyPath, setBusyPath] = useState<string>();
  const latest = useRef<string>(undefined);
  const choose = useCallback((path: string | undefined) => {
    latest.current = path;
    setBusyPath(path);
  }, []);
  const leave = useCallback(() => choose(undefined), [choose]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another visit is another place
  useEffect(() => leave, [visit, leave]);

  const open = async (entry: TreeListingEntry, address: string, isReadAhead?: Promise<void>) => {
    const { name, path, type } = entry;
    if (latest.current === path) return;
    if (pool && type === "file") {
      choose(path);
      await isReadAhead;
      const isSaved = await downloadBlobIfBinary(pool, name, entry.hash).catch(() => false);
      if (latest.current !== path) return;
      if (isSaved) {
        leave();
        return onEnd?.();
      }
    }
    leave();
    onEnd?.();
    navigate(address);
  };
  return { busyPath, open, leave };
}
