import { LoaderCircle } from "lucide-react";
import { retryUnread } from "@/nostr/subscriptions/read-from-relays";
import { Skeleton } from "@/ui/controls/skeleton";
import { RetryButton } from "@/ui/feedback/retry-controls";
import { useIsLate } from "@/ui/use-is-late";

/** Most relays answer sooner, and nobody needs to read of that. */
const SLOW_MS = 800;

/** In place of comments that may be there, or below those that are known while there may be more. */
export function UnreadDiscussion({ reading, isEmpty }: { reading: "loading" | "unread"; isEmpty: boolean }) {
  const isSlow = useIsLate(SLOW_MS);
  if (reading === "loading" && !isSlow) return isEmpty && <Skeleton className="mx-auto h-6 w-3/5" />;
  if (reading === "loading")
    return (
      <p role="status" className="flex items-center justify-center gap-2 text-muted">
        <LoaderCircle className="size-4 animate-spin" aria-hidden />
        Reading the discussion…
      </p>
    );
  return (
    <div role="status" className="flex flex-wrap items-center justify-center gap-x-3 gap-y-2 text-muted">
      {`None of the repository's relays answered${isEmpty ? "" : ": there may be more"}`}
      <RetryButton onRetry={retryUnread} />
    </div>
  );
}
