/*
 * Decides what a patch series lacks by reading the gaps from its events first, and asks git only
 * where those leave doubt and the target head is known. The answer stays undefined while later
 * patches are awaited or git may still settle a doubt, so that no gap is reported too early.
 */
import { type MissingPatches, missingPatches } from "@/events/items/patch-series-gaps";
import { isConcluded } from "@/git/pool/pool-state";
import { useGitReadState } from "@/git/pool/use-git-read";
import { hasGitServers, usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { useRepoContext } from "@/repo/repo-context";
import { type PrItem, patchIdsOf } from "../model/pull-request-model";
import { findMissingPatches } from "./find-missing-patches";
import { useAreLaterPatchesAwaited } from "./use-later-patches";

/** What the newest version of a series lacks, once relays and git servers have told all that they know of it. */
export function useMissingPatches(pr: PrItem, targetHead: string | undefined): MissingPatches | undefined {
  const { git, itemRelays } = useRepoContext();
  const newest = pr.revisions.at(-1);
  const series =
    newest?.type === "patch-set" ? { chain: newest.patches, leftOut: newest.leftOut } : undefined;
  const claimed = series && missingPatches(series);
  const areMoreAwaited = useAreLaterPatchesAwaited(claimed ? patchIdsOf(pr) : [], itemRelays.repoRelayGroup);

  // A known target head ends this wait, even when the pool has not concluded yet.
  const isBranchAwaited = !usePoolStatePart(git, isConcluded) && targetHead === undefined;
  const inDoubt = series && claimed?.areInDoubt && targetHead ? { ...series, targetHead } : undefined;
  // Names the target head and the patches of both lists, so a moved branch or another patch makes
  // a new key.
  const key =
    inDoubt && [targetHead, ...[...inDoubt.chain, ...inDoubt.leftOut].map(({ id }) => id)].join(" ");
  const { state } = useGitReadState(git.pool, key, {
    read: async (pool, signal) =>
      inDoubt && { missing: await findMissingPatches(pool, inDoubt, inDoubt.targetHead, signal) },
  });
  if (areMoreAwaited) return undefined;
  if (state.status === "read") return state.value.missing;
  const isGitAwaited = hasGitServers(git) && (inDoubt ? state.status === "reading" : isBranchAwaited);
  // When nothing more is to come from git, a claim in doubt is given as it stands.
  return claimed?.areInDoubt && isGitAwaited ? undefined : claimed;
}
