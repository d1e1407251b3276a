import { useMemo } from "react";
import { countChangedLines } from "@/diff/file-diff";
import { scopedMemo } from "@/git/cache/scoped-memo";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { type GitReading, useGitReadState } from "@/git/pool/use-git-read";
import { hasGitServers } from "@/git/pool/use-repository-git-pool";
import { useRepoContext } from "@/repo/repo-context";
import {
  applyPatchesWhereTheyFit,
  type PatchApplication,
  type PatchBase,
  type PatchesToShow,
  showAsWritten,
} from "./patch-application";

/** Patches, and what is known of the commits that they may fit. */
export interface PatchesOnBranch extends PatchesToShow {
  base: PatchBase & { computing: boolean };
  targetBranchHead: string | undefined;
}

const MOST_KEPT_LINES = 50_000;

/** For those who come back. */
const finished = scopedMemo<PatchApplication>(MOST_KEPT_LINES, ({ files }) => countChangedLines(files));

const keyOf = ({ patches, skipped, base, targetBranchHead, fallbackUrls = [] }: PatchesOnBranch) =>
  [
    patches.map(({ id }) => id).join(),
    skipped,
    base.baseCommitId,
    base.isGuessed,
    targetBranchHead,
    ...fallbackUrls,
  ].join("\n");

const peekAt = (key: string) => (pool: GitServerPool) => finished(pool.cache.scope).peek(key);

/**
 * What patches make of the files. Files show as the patches tell of them where a repository has no server that could
 * be asked.
 */
export function usePatchApplication(request: PatchesOnBranch) {
  const { git } = useRepoContext();
  const { base, targetBranchHead } = request;
  const key = keyOf(request);
  const reading: GitReading<PatchApplication> = {
    peek: peekAt(key),
    read: async (pool, signal) => {
      const result = await applyPatchesWhereTheyFit(pool, request, base, targetBranchHead, signal);
      // A base that nobody had may have been pushed by the next time.
      const isFinal = !result.usedHeadFallback && result.failureReason !== "fetch-failed";
      if (isFinal) finished(pool.cache.scope).keep(key, result);
      return result;
    },
    place: `${request.patches.map(({ id }) => id)} ${request.skipped}`,
  };
  const { state, reload } = useGitReadState(git.pool, base.computing ? undefined : key, reading);
  const hasServers = hasGitServers(git);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key names the patches
  const asWritten = useMemo(() => (hasServers ? undefined : showAsWritten(request)), [key, hasServers]);
  return { state: asWritten ? ({ status: "read", value: asWritten } as const) : state, reload };
}

/** The same for what can do without it, as far as it is known already. */
export function useKnownPatchApplication(request: PatchesOnBranch): PatchApplication | undefined {
  const key = keyOf(request);
  const { state } = useGitReadState(useRepoContext().git.pool, key, { peek: peekAt(key) });
  return state.status === "read" ? state.value : undefined;
}
