import type { NostrEvent } from "applesauce-core/helpers/event";
import { readChangedFiles } from "@/diff/commit-diff";
import { isInlineCodeComment, parseInlineCommentLocation } from "@/events/discussion/inline-comment-event";
import { useGitReadState } from "@/git/pool/use-git-read";
import { unique } from "@/lib/sets";
import { useRepoContext } from "@/repo/repo-context";
import type { PrVersion } from "./use-pr-code";

const NO_NAMES: ReadonlyMap<string, string> = new Map();

/**
 * What files are called in a version, by their names in earlier ones whose lines people commented on. Of a file that is
 * new in all of them, the changes since the pull request began don't tell.
 */
export function useNewNames(
  comments: readonly NostrEvent[],
  { range }: PrVersion,
  tips: readonly string[],
): ReadonlyMap<string, string> {
  const { pool } = useRepoContext().git;
  const commented = comments.flatMap((comment) =>
    isInlineCodeComment(comment) ? (parseInlineCommentLocation(comment).commitId ?? []) : [],
  );
  const earlier = unique(commented).filter((id) => tips.includes(id) && id !== range?.tipCommitId);
  const key = range && earlier.length > 0 ? [range.tipCommitId, ...earlier].join() : undefined;
  const { state } = useGitReadState(pool, key, {
    read: async (pool, signal) => {
      const names = new Map<string, string>();
      for (const id of earlier) {
        const changes =
          range && (await readChangedFiles({ ...range, bases: [id] }, pool, signal).catch(() => []));
        for (const { before, after } of changes ?? [])
          if (before && after && before.path !== after.path) names.set(before.path, after.path);
      }
      return names;
    },
  });
  return state.status === "read" ? state.value : NO_NAMES;
}
