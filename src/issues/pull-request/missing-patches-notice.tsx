import { formatCount } from "@/lib/number-text";
import { useAreLaterPatchesAwaited } from "@/patches/merge-analysis/use-later-patches";
import { type PrItem, patchIdsOf } from "@/patches/model/pull-request-model";
import { useRepoContext } from "@/repo/repo-context";
import { PrWarning } from "./pr-warning";

/** For a series of which some patches never came, or were left out by later ones that don't say so. */
export function MissingPatchesNotice({ pr }: { pr: PrItem }) {
  const { repoRelayGroup } = useRepoContext().itemRelays;
  const newest = pr.revisions.at(-1);
  const gap = newest?.type === "patch-set" ? newest.missing : undefined;
  const areMoreAwaited = useAreLaterPatchesAwaited(gap ? patchIdsOf(pr) : [], repoRelayGroup);
  if (!gap || areMoreAwaited) return null;
  const { missing, total, areInDoubt } = gap;
  return (
    <PrWarning>
      This shows only {formatCount(total - missing)} of the {formatCount(total)} patches that were proposed.{" "}
      {areInDoubt ? "Nothing says whether the others still count." : "The others are missing."} Their author
      can settle that by sending all that counts once more, as a new version with numbers.
    </PrWarning>
  );
}
