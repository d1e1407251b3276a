import type { ReadDiffSnippet } from "@/conversation/comments/comment-thread-context";
import { readChangedFiles, readFileDiff } from "@/diff/commit-diff";
import { type ChangedFile, type FileDiff, filePath } from "@/diff/file-diff";
import { cutInlineSnippet } from "@/diff/inline-diff-snippet";
import { parseUnifiedDiff } from "@/diff/text/unified-diff-parser";
import type { PatchEvent } from "@/events/items/patch-event";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { unique } from "@/lib/sets";
import type { PrCommitRange } from "./use-pr-commits";

const standsAt = (path: string) => (file: ChangedFile) =>
  filePath(file) === path || file.before?.path === path;

/**
 * For a series: the patch of that commit, or the first patch. Who comments on all that a series changes names its last
 * commit, which may have left the file alone: new lines then stand as the patch before it left them, old ones as the
 * first patch found them.
 */
export function patchSnippetSource(series: readonly PatchEvent[], rootPatch: PatchEvent): ReadDiffSnippet {
  return async (path, lineRange, side, commitId) => {
    const index = series.findIndex((patch) => commitId !== undefined && patch.commitId === commitId);
    const earlier = series.slice(0, Math.max(index, 0));
    const patches = [series[index] ?? rootPatch, ...(side === "del" ? earlier : earlier.reverse())];
    const diffs = patches.map(({ patchDiff }) => parseUnifiedDiff(patchDiff));
    const files = diffs.find((files) => files.some(standsAt(path)));
    return files && cutInlineSnippet(files, path, lineRange, side);
  };
}

/** For a pull request, from the git servers. */
export function commitSnippetSource(
  pool: GitServerPool,
  { tipCommitId, baseCommitId, fallbackUrls }: PrCommitRange,
  /** The tips of all versions: who comments on one of them sees all that changed up to there. */
  tips: ReadonlySet<string>,
): ReadDiffSnippet {
  const { signal } = new AbortController();
  const readFile = async (tip: string, base: string, path: string): Promise<FileDiff[]> => {
    const range = { tipCommitId: tip, baseCommitId: base, fallbackUrls };
    const changes = await readChangedFiles(range, pool, signal);
    const change = changes?.find(standsAt(path));
    return change ? [await readFileDiff(change, pool, signal, fallbackUrls)] : [];
  };
  return async (path, lineRange, side, commitId = tipCommitId) => {
    const commit = await pool.getSingleCommit(commitId, signal, fallbackUrls);
    // What was commented on may stand in a file that this very commit didn't change.
    const bases = [commit?.parents[0] ?? baseCommitId, baseCommitId];
    if (tips.has(commitId)) bases.reverse();
    for (const base of unique(bases)) {
      const snippet = cutInlineSnippet(await readFile(commitId, base, path), path, lineRange, side);
      if (snippet) return snippet;
    }
    return undefined;
  };
}
