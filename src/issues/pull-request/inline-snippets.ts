import type { ReadDiffSnippet } from "@/conversation/comments/comment-thread-context";
import { type CommitRange, readFileDiff } from "@/diff/commit-diff";
import { type ChangedFile, filePath } from "@/diff/file-diff";
import { cutInlineSnippet } from "@/diff/inline-diff-snippet";
import { parseUnifiedDiff } from "@/diff/text/unified-diff-parser";
import type { PatchEvent } from "@/events/items/patch-event";
import type { MergeBases } from "@/git/commit-graph";
import type { GitServerPool } from "@/git/pool/git-server-pool";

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
  { tipCommitId, bases, fallbackUrls }: CommitRange,
  /** The tips of all versions: who comments on one of them sees all that changed up to there. */
  tips: ReadonlySet<string>,
): ReadDiffSnippet {
  const { signal } = new AbortController();
  return async (path, lineRange, side, commitId = tipCommitId) => {
    const commit = await pool.getSingleCommit(commitId, signal, fallbackUrls);
    // What was commented on may stand in a file that this very commit didn't change.
    const parent = commit?.parents[0];
    const places: MergeBases[] = parent ? [[parent], bases] : [bases];
    if (tips.has(commitId)) places.reverse();
    for (const bases of places) {
      const range = { tipCommitId: commitId, bases, fallbackUrls };
      const file = await readFileDiff(range, standsAt(path), pool, signal);
      const snippet = file && cutInlineSnippet([file], path, lineRange, side);
      if (snippet) return snippet;
    }
    return undefined;
  };
}
