import type { PatchEvent } from "@/events/items/patch-event";
import { patchAuthorTimestamp } from "@/events/items/patch-identity";
import { findCommitBeforeTimestamp } from "@/git/pool/history-queries";
import { isConcluded } from "@/git/pool/pool-state";
import { useGitReadState } from "@/git/pool/use-git-read";
import { type RepositoryGitPool, usePoolStatePart } from "@/git/pool/use-repository-git-pool";

/** The commit that a series of patches begins on. */
interface GuessedPatchBase {
  readonly baseCommitId: string | undefined;
  /** The patches don't name it: it is the newest one of the time at which they were written. */
  readonly isGuessed: boolean;
  readonly computing: boolean;
}

/** Takes the first patch of the series. */
export function useGuessedPatchBase(
  rootPatch: PatchEvent | undefined,
  git: RepositoryGitPool,
): GuessedPatchBase {
  const head = usePoolStatePart(git, ({ authoritativeHead }) => authoritativeHead?.commitId);
  const isOver = usePoolStatePart(git, isConcluded);
  const named = rootPatch?.parentCommitId;
  const isNeeded = rootPatch !== undefined && named === undefined;
  const { state } = useGitReadState(git.pool, isNeeded && head ? `${rootPatch.id} ${head}` : undefined, {
    read: async (pool, signal) => {
      if (!rootPatch) return undefined;
      const found = await findCommitBeforeTimestamp(pool, patchAuthorTimestamp(rootPatch), signal);
      if (typeof found !== "string") return found.hash;
      return found === "too-far" ? head : undefined;
    },
  });
  if (!isNeeded) return { baseCommitId: named, isGuessed: false, computing: false };
  const baseCommitId = state.status === "read" ? state.value : undefined;
  return {
    baseCommitId,
    isGuessed: baseCommitId !== undefined,
    computing: git.pool !== undefined && state.status === "reading" && (head !== undefined || !isOver),
  };
}
