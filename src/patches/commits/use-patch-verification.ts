import type { PatchEvent } from "@/events/items/patch-event";
import { type GitRead, useGitReadState } from "@/git/pool/use-git-read";
import { usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { idleTime } from "@/lib/hand-back-thread";
import { useRepoContext } from "@/repo/repo-context";
import { type PatchVerification, readCachedPatchVerification, verifyPatchChain } from "./verify-patch-chain";

/** Whether a patch of a series gives the commit that it names. What could not be told is asked of each new server. */
export function usePatchVerification(
  patch: PatchEvent,
  series: readonly PatchEvent[],
  fallbackUrls: readonly string[],
): { state: GitRead<PatchVerification>; reload: () => void } {
  const { git } = useRepoContext();
  const winnerUrl = usePoolStatePart(git, (state) => state.winnerUrl);
  const ids = series.map(({ id }) => id);
  const key = patch.commitId ? [patch.id, winnerUrl, ...ids, ...fallbackUrls].join("\n") : undefined;
  return useGitReadState(git.pool, key, {
    peek: () => readCachedPatchVerification(series)?.get(patch.id),
    read: async (pool, signal) => {
      await idleTime();
      const verdicts = await verifyPatchChain(series, pool, signal, fallbackUrls);
      const reason = "Verification produced no result for this patch";
      return verdicts.get(patch.id) ?? { status: "unavailable", reason };
    },
  });
}
