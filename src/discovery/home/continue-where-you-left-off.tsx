/*
 * Puts a heading with a count above the person's activity feed, and leaves the whole section out
 * when there is nothing to show.
 */
import { History } from "lucide-react";
import { countedText } from "@/lib/number-text";
import { knownItems } from "@/nostr/subscriptions/relay-progress";
import { ActivityFeed } from "../activity/activity-feed";
import { useUserGitActivity } from "../activity/use-user-git-activity";

/** What whoever is signed in did last. */
export function ContinueWhereYouLeftOff({ pubkey }: { pubkey: string }) {
  const activity = useUserGitActivity(pubkey);
  const events = knownItems(activity);
  // An empty result hides the section only once loading is over; until then the heading stays,
  // above the feed.
  if (!events?.length && activity !== "loading") return null;
  // The heading counts all known events, while the feed lists the newest 15.
  return (
    <section aria-labelledby="dashboard-activity">
      <h2
        id="dashboard-activity"
        className="mb-2 flex flex-wrap items-center gap-1.5 text-base font-semibold"
      >
        <History className="size-4 text-muted" aria-hidden />
        Continue where you left off
        {events && (
          <span className="text-sm font-normal text-muted">
            ({countedText(events.length, "recent item")})
          </span>
        )}
      </h2>
      <ActivityFeed events={events} pageUserPubkey={pubkey} limit={15} />
    </section>
  );
}
