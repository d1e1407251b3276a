/*
 * Shows a list of events as sections by time, in them cards by repository, and in those one entry
 * per thread. ActivityFeed cuts and sorts the events into sections; each section watches the store
 * for the roots they name, which tell the repositories. An entry then looks up its own root if
 * that is still unknown, and checks which statuses are valid. Whether a card is open is kept in
 * that card alone.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { use$ } from "applesauce-react/hooks/use-$";
import {
  Activity,
  ChevronDown,
  CircleDot,
  FileDiff,
  GitCommitHorizontal,
  GitPullRequest,
  type LucideIcon,
  MessageSquare,
} from "lucide-react";
import { useMemo, useState } from "react";
import { Link } from "react-router";
import { ISSUE_KIND, PATCH_KIND, PR_KIND } from "@/events/event-kinds";
import { itemsOf } from "@/events/items/item-events";
import { isStatusEvent } from "@/events/items/status-event";
import { UserLink } from "@/identity/people/user-link";
import { formatUnixTime } from "@/lib/date-text";
import { firstWords } from "@/lib/excerpt";
import { groupBy } from "@/lib/group-by";
import { countedText } from "@/lib/number-text";
import { unique } from "@/lib/sets";
import { eventPath } from "@/links/event-reference";
import { Excerpt } from "@/markdown/excerpt";
import { eventStore } from "@/nostr/event-store";
import { missingEvent } from "@/nostr/loaders/missing-event";
import { PATIENCE_MS } from "@/nostr/subscriptions/relay-progress";
import { useEventByPointer } from "@/nostr/use-event";
import { privateRelaysOf } from "@/nostr/where-to-ask";
import { RepoCoordinateChip } from "@/repo/chips/repository-chip";
import { useActivityItemStatus } from "@/repo/items/use-item-status";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Skeleton } from "@/ui/controls/skeleton";
import { Name, nameText } from "@/ui/name";
import { RelativeTime } from "@/ui/ticking-time";
import { useIsLate } from "@/ui/use-is-late";
import { activityTitle, createdVerb, isRemark, statusVerb } from "./activity-events";
import {
  ACTIVITY_BUCKET_LABELS,
  type ActivityBucket,
  type ActivityThread,
  activityBucket,
  groupActivityByRepository,
  type ActivityRepositoryGroup as RepositoryGroup,
} from "./group-activity";

interface ActivityFeedProps {
  /** Newest first; undefined while loading. */
  events: readonly NostrEvent[] | undefined;
  /** Whose activity it is. */
  pageUserPubkey: string;
  /**
   * Left out, it shows all events, as slice with an undefined end keeps the whole list.
   */
  limit?: number;
}

/** What somebody did lately, by day, repository and thread. */
export function ActivityFeed({ events, pageUserPubkey, limit }: ActivityFeedProps) {
  // The cut comes before the grouping and keeps the front of the list, so it relies on the order
  // newest first. With a limit of 15 and 50 events, the 35 oldest reach no section.
  const buckets = useMemo(
    () => groupBy(events?.slice(0, limit) ?? [], ({ created_at }) => activityBucket(created_at)),
    [events, limit],
  );
  // Stays below useMemo, because hooks must run in the same order in each render, loading or not.
  if (!events) return <ActivitySkeleton />;
  if (events.length === 0)
    return (
      <div className="rounded-lg border border-dashed px-4 py-14 text-center">
        <Activity aria-hidden className="mx-auto mb-3 size-7 text-muted" />
        <p className="font-medium">No recent git activity found.</p>
        <p className="text-sm text-muted">
          Issues, patches, PRs, comments, and status changes will appear here.
        </p>
      </div>
    );
  // Sections follow the order of the labels, not that of the events. A section without events is
  // missing from the map and draws nothing.
  return (
    <div className="space-y-5">
      {(Object.keys(ACTIVITY_BUCKET_LABELS) as ActivityBucket[]).map((bucket) => {
        const ofBucket = buckets.get(bucket);
        return (
          ofBucket && (
            <ActivityBucketSection
              key={bucket}
              bucket={bucket}
              events={ofBucket}
              pageUserPubkey={pageUserPubkey}
            />
          )
        );
      })}
    </div>
  );
}

function ActivitySkeleton() {
  return (
    <div className="space-y-3" aria-busy>
      <Skeleton className="h-4 w-24" />
      {["first", "second", "third", "fourth"].map((place) => (
        <div key={place} className="space-y-2 rounded-lg border bg-surface p-4">
          <Skeleton className="h-5 w-40" />
          <Skeleton className="h-4 w-4/5" />
        </div>
      ))}
    </div>
  );
}

/**
 * Threads are built within one section, so an issue touched both today and last week shows in
 * each, with just the events of that time.
 */
function ActivityBucketSection({
  bucket,
  events,
  pageUserPubkey,
}: {
  bucket: ActivityBucket;
  events: readonly NostrEvent[];
  pageUserPubkey: string;
}) {
  // The roots may be other people's events, which the list itself lacks. Without ids there is
  // nothing to watch, and roots stays undefined.
  const roots = use$(() => {
    const ids = unique(events.flatMap(itemsOf));
    return ids.length > 0 ? eventStore.timeline({ ids }) : undefined;
  }, [events]);
  // Runs with no roots at first, then again as the store gets them: a thread can start in the
  // group without a repository and move to its own one later.
  const groups = useMemo(() => groupActivityByRepository(events, roots ?? []), [events, roots]);
  return (
    <section className="space-y-3">
      <h3 className="flex items-center gap-3 text-sm font-medium text-muted after:h-px after:flex-1 after:bg-line">
        {ACTIVITY_BUCKET_LABELS[bucket]}
      </h3>
      {groups.map((group) => (
        <ActivityRepositoryGroup
          key={group.repoCoord ?? "none"}
          group={group}
          pageUserPubkey={pageUserPubkey}
        />
      ))}
    </section>
  );
}

function ActivityRepositoryGroup({
  group: { repoCoord, items },
  pageUserPubkey,
}: {
  group: RepositoryGroup;
  pageUserPubkey: string;
}) {
  const [isExpanded, setExpanded] = useState(true);
  // A missing repository may still be on its way. Until PATIENCE_MS has passed a placeholder
  // stands in for it, and only then do the words "No repository".
  const isLate = useIsLate(PATIENCE_MS);
  // Closing the card removes its entries from the page instead of hiding them, so they start
  // afresh, lookups included, when it opens again.
  return (
    <div className="rounded-lg border bg-surface">
      <div className="flex min-h-10 flex-wrap items-center gap-2 px-3">
        <span className="flex min-w-0 flex-1 basis-36 py-1.5">
          {repoCoord && <RepoCoordinateChip coord={repoCoord} />}
          {!repoCoord && !isLate && <Skeleton className="h-5 w-32" />}
          {!repoCoord && isLate && <span className="text-sm text-muted">No repository</span>}
        </span>
        <Button
          variant="ghost"
          size="sm"
          className="ml-auto"
          aria-label={isExpanded ? "Collapse" : "Expand"}
          aria-expanded={isExpanded}
          onClick={() => setExpanded(!isExpanded)}
        >
          <ChevronDown
            aria-hidden
            className={mergeClassNames("transition-transform", !isExpanded && "-rotate-90")}
          />
        </Button>
      </div>
      {isExpanded && (
        <ul className="border-t">
          {items.map((thread) => (
            <ActivityThreadCard key={thread.id} thread={thread} pageUserPubkey={pageUserPubkey} />
          ))}
        </ul>
      )}
    </div>
  );
}

const FULL_TIME = "MMM d, yyyy 'at' h:mm a";

function ActivityTime({ at }: { at: number }) {
  return (
    <span title={formatUnixTime(at, FULL_TIME) ?? undefined}>
      <RelativeTime unixSeconds={at} />
    </span>
  );
}

/** What was done, in words that the thing itself follows. */
function phraseOf({ rootEvent, rootKind }: ActivityThread, comments: number, statuses: NostrEvent[]): string {
  // Comments take precedence over statuses when somebody else began the thread: one comment and
  // one closing read as "commented".
  const said = countedText(comments, "comment");
  if (!rootEvent) {
    if (comments > 0) return comments === 1 ? "commented" : said;
    // Statuses come newest first, so this is the latest. With neither comments nor valid statuses,
    // as before validity is known, the neutral "activity" is left.
    return statuses[0] ? statusVerb(statuses[0].kind) : "activity";
  }
  // The last of a list that runs newest first. An issue opened, closed and then reopened reads
  // "opened issue and closed".
  const earliest = statuses.at(-1);
  return [
    createdVerb(rootKind),
    ...(comments > 0 ? [said] : []),
    ...(earliest ? [statusVerb(earliest.kind)] : []),
  ].join(" and ");
}

/**
 * Keeps two roots apart: rootEvent is there only if the person began the thread, and decides the
 * wording; root may also be somebody else's, and serves the link and the check of statuses.
 */
function ActivityThreadCard({ thread, pageUserPubkey }: { thread: ActivityThread; pageUserPubkey: string }) {
  const { rootEvent, fallbackTitle, rootKind, events } = thread;
  const [rootId] = itemsOf(events[0]);
  // Nothing is looked up when the root is at hand or the event names none, but the hook itself has
  // to be called either way.
  const found = useEventByPointer(rootEvent || !rootId ? undefined : missingEvent(rootId, events));
  const root = rootEvent ?? found;
  // Until the root and its status are known no id is valid, so statuses are left out of the phrase
  // rather than shown unchecked.
  const validIds = useActivityItemStatus(root)?.validStatusEventIds ?? [];
  // Oldest first, to be read downwards. The filter makes a new array, so reverse leaves the
  // thread's own order alone.
  const comments = events.filter(isRemark).reverse();
  const statuses = events.filter((event) => isStatusEvent(event) && validIds.includes(event.id));
  // The time at the top is when they began the thread, or else that of their latest event in it.
  return (
    <li className="space-y-1.5 border-t px-3 py-2.5 first:border-t-0">
      <div className="flex flex-wrap items-start justify-end gap-x-3 text-sm">
        <span className="flex min-w-[min(12rem,100%)] flex-1 flex-wrap items-center gap-x-2 gap-y-1">
          <span className="text-muted">{phraseOf(thread, comments.length, statuses)}</span>
          {root ? (
            <ActivityRootChip root={root} pageUserPubkey={pageUserPubkey} />
          ) : (
            <span className="inline-flex min-w-0 items-center gap-1.5">
              <ActivityKindIcon kind={rootKind} />
              <Name>{fallbackTitle}</Name>
            </span>
          )}
        </span>
        <ActivityTime at={(rootEvent ?? events[0]).created_at} />
      </div>
      {comments.map((comment) => (
        <Link
          key={comment.id}
          to={eventPath(comment, privateRelaysOf(comment))}
          className="flex min-w-0 flex-wrap items-center justify-end gap-x-2 rounded-sm py-0.5 pl-4 text-sm text-muted hover:text-accent"
        >
          <span className="flex min-w-0 flex-1 basis-40 items-center gap-2">
            <MessageSquare aria-hidden className="size-3.5 shrink-0" />
            <span dir="auto" className="truncate">
              <Excerpt text={firstWords(comment.content) || "(empty)"} />
            </span>
          </span>
          <ActivityTime at={comment.created_at} />
        </Link>
      ))}
    </li>
  );
}

/**
 * Names the author only if it isn't the person whose activity this is, as their own name would
 * repeat on each entry.
 */
function ActivityRootChip({ root, pageUserPubkey }: { root: NostrEvent; pageUserPubkey: string }) {
  return (
    <>
      <Link
        to={eventPath(root, privateRelaysOf(root))}
        className="inline-flex min-w-0 items-center gap-1.5 font-medium hover:text-accent"
      >
        <ActivityKindIcon kind={root.kind} />
        <span className="line-clamp-3 min-w-0 wrap-anywhere">
          <bdi>{nameText(activityTitle(root))}</bdi>
        </span>
      </Link>
      {root.pubkey !== pageUserPubkey && <UserLink pubkey={root.pubkey} avatarSize="xs" />}
    </>
  );
}

const KIND_ICONS: Record<number, LucideIcon> = {
  [ISSUE_KIND]: CircleDot,
  [PATCH_KIND]: FileDiff,
  [PR_KIND]: GitPullRequest,
};

function ActivityKindIcon({ kind }: { kind: number }) {
  // Other kinds have no entry and get the commit icon, such as 30617 when a comment is about a
  // repository itself.
  const Icon = KIND_ICONS[kind] ?? GitCommitHorizontal;
  return <Icon aria-hidden className="size-4 shrink-0 text-muted" />;
}
