import type { PatchEvent } from "@/events/items/patch-event";
import type { PatchesOnBranch } from "@/patches/commits/use-patch-application";
import { useGuessedPatchBase } from "@/patches/merge-analysis/use-guessed-patch-base";
import type { PrItem } from "@/patches/model/pull-request-model";
import { useRepoContext } from "@/repo/repo-context";
import type { PrCode } from "./use-pr-code";

/** A version of a patch series with what is known of the commits that it may fit. */
export function useSeriesOnBranch(
  patches: readonly PatchEvent[],
  { tip }: PrItem,
  { target }: PrCode,
): PatchesOnBranch {
  const base = useGuessedPatchBase(patches[0], useRepoContext().git);
  return { patches, base, targetBranchHead: target.targetBranchHead, fallbackUrls: tip.cloneUrls };
}
