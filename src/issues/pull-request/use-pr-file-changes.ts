import { type CommitRange, readChangedFiles } from "@/diff/commit-diff";
import type { ChangedFile, StoredFile } from "@/diff/file-diff";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useGitReadState } from "@/git/pool/use-git-read";
import { pageDrawn } from "@/lib/page-drawn";

/**
 * The files that a pull request changes, for whoever only counts them: that takes both commits' whole trees and some
 * contents, so it waits for what people came to see. Undefined until then, and when it failed.
 */
export function usePrFileChanges(
  pool: GitServerPool | undefined,
  range: CommitRange | undefined,
): readonly ChangedFile<StoredFile>[] | undefined {
  const { state } = useGitReadState(pool, range && `${range.bases}..${range.tipCommitId}`, {
    read: async (pool, signal) => {
      await pageDrawn();
      return range && !signal.aborted ? readChangedFiles(range, pool, signal) : undefined;
    },
  });
  return state.status === "read" ? state.value : undefined;
}
