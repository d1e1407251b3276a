import { retryUnread } from "@/nostr/subscriptions/read-from-relays";
import { RetryButton } from "@/ui/feedback/retry-controls";

export function UnreadProfile() {
  return (
    <div role="alert" className="flex flex-col items-center gap-3 rounded-lg border border-dashed px-4 py-14">
      <p className="text-center font-medium">None of the relays that know this person answered</p>
      <RetryButton onRetry={retryUnread} />
    </div>
  );
}
