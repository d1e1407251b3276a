/*
 * Shows a single event of a thread as a row of its own, with its actor, what they did and when.
 * The read and archive state comes from the item's lists of event ids, while the marks reach just
 * this event. A nested row puts the time beside the text; otherwise the title and a line of
 * details are added, both taken from the thread's root, which may still be loading.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { decodeRepoCoordinate } from "@/events/coordinates";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { UserAvatar } from "@/identity/people/user-avatar";
import { UserName } from "@/identity/people/user-link";
import { useEventById } from "@/nostr/use-event";
import { RepoCoordinateChip } from "@/repo/chips/repository-chip";
import { useRelativeTime } from "@/ui/ticking-time";
import { notificationActor } from "./model/notification-events";
import type { ThreadNotification } from "./model/notification-items";
import { ThreadIcon } from "./notification-badges";
import { marksOfEvents } from "./notification-marks";
import { MetaLine, NotificationRowFrame, RowLink, TitleSkeleton, UnreadDot } from "./notification-row-frame";
import {
  activityVerb,
  notificationItemType,
  notificationLink,
  notificationRepoCoordinate,
} from "./notification-texts";
import type { NotificationView } from "./notification-views";
import type { NotificationActions } from "./read-state/use-notifications";
import { useNotificationRoot } from "./use-notification-root";

interface ActivityRowProps {
  item: ThreadNotification;
  event: NostrEvent;
  actions: NotificationActions;
  currentView: NotificationView;
  /** Below the row of its thread, which says what it is about. */
  nested?: boolean;
}

/** One thing that somebody did in a thread. */
export function NotificationActivityRow({
  item,
  event,
  actions,
  currentView,
  nested = false,
}: ActivityRowProps) {
  // Judged for this event alone: in a thread with unread events a and b, the row of c counts as
  // read. The event has to be one of the item's for these lists to say anything about it.
  const unread = item.unreadEventIds.includes(event.id);
  const archived = item.archivedEventIds.includes(event.id);
  const marks = marksOfEvents(actions, [event.id]);
  const actor = notificationActor(event);
  const time = useRelativeTime(event.created_at);
  // The root may not have been found yet, so the item is passed along for the type to be told
  // from.
  const type = notificationItemType(useEventById(item.rootId), item);
  return (
    <NotificationRowFrame {...{ marks, unread, archived, currentView }} subject="activity" compact={nested}>
      <UnreadDot unread={unread} />
      <UserAvatar pubkey={actor} size={nested ? "xs" : "sm"} noHoverCard className={nested ? "mt-0.5" : ""} />
      <div className="min-w-24 grow basis-0">
        <RowLink
          to={notificationLink(item, unread ? [event.id] : [])}
          unread={unread}
          onOpen={() => unread && marks.read()}
        >
          <UserName pubkey={actor} noHoverCard />{" "}
          <span className="font-normal text-muted">{activityVerb(event, type, nested)}</span>{" "}
          {nested ? (
            time && <span className="inline-block text-xs font-normal text-muted">{time}</span>
          ) : (
            <ThreadTitle item={item} />
          )}
        </RowLink>
        {!nested && <ThreadLine item={item} time={time} />}
      </div>
    </NotificationRowFrame>
  );
}

/**
 * Only an undefined title counts as loading; an empty one is shown as it is. The bdi element keeps
 * a right-to-left title from reordering the text around it.
 */
function ThreadTitle({ item }: { item: ThreadNotification }) {
  const { title } = useNotificationRoot(item);
  return title === undefined ? <TitleSkeleton /> : <bdi>{title}</bdi>;
}

/**
 * Each part stands by itself: without a time or a coordinate that part is left out, and without a
 * summary the icon falls back to the type of the item.
 */
function ThreadLine({ item, time }: { item: ThreadNotification; time: string | null }) {
  const { event, summary } = useNotificationRoot(item);
  const ownPubkey = useActivePubkey();
  const coordinate = notificationRepoCoordinate(event, item);
  return (
    <MetaLine>
      {time && <span>{time}</span>}
      <ThreadIcon type={notificationItemType(event, item)} status={summary?.status} compact />
      {coordinate && (
        <RepoCoordinateChip
          coord={coordinate}
          repoNameOnly={decodeRepoCoordinate(coordinate)?.pubkey === ownPubkey}
          asSpan
        />
      )}
    </MetaLine>
  );
}
