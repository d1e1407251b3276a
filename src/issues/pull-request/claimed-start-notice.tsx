import { type MergeBase, whyStartIsUnknown } from "@/patches/model/use-merge-base";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useIsLate } from "@/ui/use-is-late";
import { PrWarning } from "./pr-warning";

/** History mostly tells at once where a pull request began. */
const PATIENCE_MS = 3_000;

/** For a pull request of which only its author says where it began. */
export function ClaimedStartNotice({ mergeBase }: { mergeBase: MergeBase }) {
  const { start, recovery } = mergeBase;
  if (!useIsLate(PATIENCE_MS)) return null;
  return (
    <PrWarning>
      <span className="flex flex-col items-start gap-2">
        This may not show all changes: only its author says where it began.{" "}
        {whyStartIsUnknown(mergeBase) ?? "Its history could not be read yet."}
        {start.status === "failed" && recovery && <RetryControls recovery={recovery} />}
      </span>
    </PrWarning>
  );
}
