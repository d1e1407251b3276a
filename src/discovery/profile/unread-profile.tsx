import { retryUnread } from "@/nostr/subscriptions/read-from-relays";
import { RetryButton } from "@/ui/feedback/retry-controls";

/** In place of a list of which nothing is known, though there may be something. */
export function UnreadProfile({ reading }: { reading: "partly" | "unread" }) {
  return (
    <div role="alert" className="flex flex-col items-center gap-3 rounded-lg border border-dashed px-4 py-14">
      <p className="text-center font-medium">
        {reading === "unread"
          ? "None of the relays that know this person answered"
          : "Nothing found on the relays that answered"}
      </p>
      <RetryButton onRetry={retryUnread} />
    </div>
  );
}
