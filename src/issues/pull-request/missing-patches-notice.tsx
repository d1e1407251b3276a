import type { PatchEvent } from "@/events/items/patch-event";
import { missingPatches, PATCH_ARRIVAL_MS } from "@/events/items/patch-series-gaps";
import { formatCount } from "@/lib/number-text";
import { useIsLate } from "@/ui/use-is-late";
import { PrWarning } from "./pr-warning";

/** For a series of which some patches never came. */
export function MissingPatchesNotice({ series }: { series: readonly PatchEvent[] }) {
  const isLate = useIsLate(PATCH_ARRIVAL_MS);
  const gap = missingPatches(series);
  if (!isLate || !gap) return null;
  const { missing, total } = gap;
  return (
    <PrWarning>
      This shows only {formatCount(total - missing)} of the {formatCount(total)} patches that were proposed:
      the others are missing, or follow one that is.
    </PrWarning>
  );
}
