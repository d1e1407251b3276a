/*
 * Offers what can stand in place of a commit list: a skeleton while it loads, a message when
 * loading failed, and a card when there is nothing to list. They share no state, and the caller
 * picks the one to show.
 */
import { GitCommitHorizontal, LoaderCircle, TriangleAlert } from "lucide-react";
import { Skeleton } from "@/ui/controls/skeleton";
import { RetryControls } from "@/ui/feedback/retry-controls";
import type { RecoveryState } from "@/ui/feedback/use-auto-retry";

/**
 * On phones `h-12` is 48 pixels on Tailwind's default scale, equal to `PHONE_ROW_HEIGHT` in the
 * list, so rows keep their height when commits replace the skeleton.
 */
function CommitRowSkeleton() {
  return (
    <div className="flex h-9 items-center gap-3 px-3 max-md:h-12">
      <Skeleton className="h-full w-0.5 shrink-0 rounded-none" />
      <div className="flex-1">
        <Skeleton className="h-3.5 max-w-md" />
      </div>
      <Skeleton className="h-3 w-24 shrink-0" />
      <Skeleton className="h-4 w-16 shrink-0 max-md:hidden" />
    </div>
  );
}

/**
 * A `count` of 0 leaves just the loading line.
 */
export function CommitListSkeleton({ count = 6 }: { count?: number }) {
  return (
    <div role="status" className="overflow-hidden rounded-lg border bg-surface">
      <p className="flex h-9 items-center gap-2 border-b px-3 text-sm text-muted">
        <LoaderCircle className="size-4 animate-spin" aria-hidden /> Loading commits…
      </p>
      {Array.from({ length: count }, (_, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the rows are all alike
        <CommitRowSkeleton key={index} />
      ))}
    </div>
  );
}

/**
 * Without `recovery` only the message appears, with no way to retry.
 */
export function CommitListError({ message, recovery }: { message: string; recovery?: RecoveryState }) {
  return (
    <div className="flex flex-col items-center gap-3 rounded-lg border border-danger/40 bg-surface px-4 py-12 text-center">
      <TriangleAlert className="size-6 text-danger" aria-hidden />
      <p role="alert">{message}</p>
      {recovery && <RetryControls recovery={recovery} />}
    </div>
  );
}

/**
 * The default text applies only when `message` is undefined; an empty string is shown as it is.
 */
export function NoCommitsCard({ message = "No commits found." }: { message?: string }) {
  return (
    <div className="flex flex-col items-center gap-3 rounded-lg border border-dashed px-4 py-12 text-center text-muted">
      <GitCommitHorizontal className="size-6" aria-hidden />
      <p>{message}</p>
    </div>
  );
}
