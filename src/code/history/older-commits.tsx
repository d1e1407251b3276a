/*
 * Tells what follows the listed commits: nothing, a gap that no server fills, a failure with retry
 * controls, or a strip whose nearness to the view asks for the next page.
 */
import { LoaderCircle } from "lucide-react";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useNearEnd } from "@/ui/use-near-end";
import type { PagedCommitHistory } from "./use-commit-history";

/** Stands below a history, and reads on as it comes into view. */
export function OlderCommits({ older, loadMore, recovery }: Omit<PagedCommitHistory, "commits">) {
  // Hooks must run before the early returns. The callback is withheld unless more is known to
  // follow, so scrolling during a read or after a failure doesn't ask for another page.
  const end = useNearEnd<HTMLDivElement>(older === "more" ? loadMore : undefined);
  if (older === "none") return null;
  if (older === "missing") {
    return (
      <p className="py-3 text-center text-muted">The rest of this history isn't on any of the Git servers.</p>
    );
  }
  if (older === "failed") {
    return (
      <div className="flex flex-wrap items-center justify-center gap-x-4 gap-y-2 py-2 text-muted">
        <p role="alert">Older commits could not be loaded.</p>
        <RetryControls recovery={recovery} />
      </div>
    );
  }
  return (
    <div ref={end} role="status" className="flex h-12 items-center justify-center gap-2 text-sm text-muted">
      {older === "reading" && (
        <>
          <LoaderCircle className="size-4 animate-spin" aria-hidden /> Loading more commits…
        </>
      )}
    </div>
  );
}
