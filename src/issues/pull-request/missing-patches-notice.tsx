import { PATCH_ARRIVAL_MS } from "@/events/items/patch-series-gaps";
import { formatCount } from "@/lib/number-text";
import type { PrRevision } from "@/patches/model/pull-request-model";
import { useIsLate } from "@/ui/use-is-late";
import { PrWarning } from "./pr-warning";

/** For a series of which some patches never came, or have no place any more. */
export function MissingPatchesNotice({ version }: { version: PrRevision | undefined }) {
  const isLate = useIsLate(PATCH_ARRIVAL_MS);
  if (!isLate || version?.type !== "patch-set" || !version.missing) return null;
  const { missing, total } = version.missing;
  return (
    <PrWarning>
      This shows only {formatCount(total - missing)} of the {formatCount(total)} patches that were proposed:
      the others are missing, or follow one that is, or that was sent anew without them.
    </PrWarning>
  );
}
