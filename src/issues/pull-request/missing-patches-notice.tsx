import { formatCount } from "@/lib/number-text";
import { useMissingPatches } from "@/patches/merge-analysis/use-missing-patches";
import type { PrItem } from "@/patches/model/pull-request-model";
import { PrWarning } from "./pr-warning";
import type { PrCode } from "./use-pr-code";

/** For a series of which some patches never came, or were left out by later ones that don't say so. */
export function MissingPatchesNotice({ pr, code }: { pr: PrItem; code: PrCode }) {
  const gap = useMissingPatches(pr, code.target.targetBranchHead);
  if (!gap) return null;
  const { missing, total, areInDoubt } = gap;
  return (
    <PrWarning>
      This shows only {formatCount(total - missing)} of the {formatCount(total)} patches that were proposed.{" "}
      {areInDoubt ? "Nothing says whether the others still count." : "The others are missing."} Their author
      can settle that by sending all that counts once more, as a new version with numbers.
    </PrWarning>
  );
}
