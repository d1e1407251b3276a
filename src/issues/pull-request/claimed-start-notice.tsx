import type { MergeBase } from "@/patches/model/use-merge-base";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useIsLate } from "@/ui/use-is-late";
import { PrWarning } from "./pr-warning";

/** History mostly tells at once where a pull request began. */
const PATIENCE_MS = 3_000;

/** For a pull request of which only its author says where it began. */
export function ClaimedStartNotice({ mergeBase: { start, recovery } }: { mergeBase: MergeBase }) {
  if (!useIsLate(PATIENCE_MS)) return null;
  return (
    <PrWarning>
      <span className="flex flex-col items-start gap-2">
        This may not show all changes: only its author says where it began, and{" "}
        {recovery ? "its history could not be read yet" : "the branch that it is for does not exist"}.
        {start.status === "failed" && recovery && <RetryControls recovery={recovery} />}
      </span>
    </PrWarning>
  );
}
