/*
 * Draws one notification as a row: a thread of discussion, or the stars or zaps of one repository.
 * The exported component picks a row by the item's kind; each row gets its mark actions from
 * marksOfItem and lays itself out in NotificationRowFrame. A thread row looks up its root event
 * for title, status and type, and can open a list of its activities beneath itself. Star and zap
 * rows hand an icon and a sentence to a shared repository row. Read and archived state comes in
 * with the item; what is kept here is just whether a thread's list is open.
 */
import { ChevronRight, Star, Zap } from "lucide-react";
import { type ReactNode, useId, useState } from "react";
import { decodeRepoCoordinate } from "@/events/coordinates";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { ActorList } from "@/identity/people/people-list";
import { UserAvatar } from "@/identity/people/user-avatar";
import { beginningOf } from "@/lib/excerpt";
import { repositoryLink } from "@/nostr/repository-link";
import { RepoCoordinateChip } from "@/repo/chips/repository-chip";
import { mergeClassNames } from "@/ui/class-names";
import { useRelativeTime } from "@/ui/ticking-time";
import type {
  NotificationItem,
  RepoStarNotification,
  RepoZapNotification,
  ThreadNotification,
} from "./model/notification-items";
import { NotificationActivityRow } from "./notification-activity-row";
import { NotificationPurposeBadge, NotificationSummaryBadge, ThreadIcon } from "./notification-badges";
import { marksOfItem } from "./notification-marks";
import { MetaLine, NotificationRowFrame, RowLink, TitleSkeleton, UnreadDot } from "./notification-row-frame";
import {
  notificationActivitySummary,
  notificationActors,
  notificationItemType,
  notificationLink,
  notificationRepoCoordinate,
  satsText,
} from "./notification-texts";
import type { NotificationView } from "./notification-views";
import { OpenedList } from "./opened-list";
import type { NotificationActions } from "./read-state/use-notifications";
import { useNotificationRoot } from "./use-notification-root";

/**
 * Generic over the item, so that a row sees the fields of its own kind while the other props are
 * passed on unchanged.
 */
interface RowProps<Item extends NotificationItem> {
  item: Item;
  /**
   * Shared by many rows; marksOfItem turns them into the actions for one item.
   */
  actions: NotificationActions;
  /** For places with little room, such as the home page. */
  compact?: boolean;
  /**
   * Rows take "inbox" when it is absent. It reaches the frame, the nested activity rows and the
   * spoken label of the toggle.
   */
  currentView?: NotificationView;
  /** The item was narrowed to the events of the view: the row's actions are about just these. */
  eventScoped?: boolean;
}

export function NotificationRow({ item, ...rest }: RowProps<NotificationItem>) {
  if (item.kind === "repo-star") return <RepoStarNotificationRow item={item} {...rest} />;
  if (item.kind === "repo-zap") return <RepoZapNotificationRow item={item} {...rest} />;
  // The two checks above leave just a thread for the compiler, so a further kind of item would
  // fail to compile here instead of being drawn as a thread.
  return <ThreadNotificationRow item={item} {...rest} />;
}

const LONGEST_TITLE = 70;
/** A busy thread has thousands. */
const ACTIVITIES_SHOWN = 30;

/**
 * A title of 70 characters stays whole. One of 71 is cut to at most 67, and with the three dots it
 * is again no longer than 70.
 */
function shortened(title: string): string {
  return title.length > LONGEST_TITLE ? `${beginningOf(title, LONGEST_TITLE - 3)}...` : title;
}

function ThreadNotificationRow({
  item,
  actions,
  compact = false,
  currentView = "inbox",
  eventScoped = false,
}: RowProps<ThreadNotification>) {
  // As long as the title is undefined, a skeleton stands in its place below.
  const { event: root, summary, title } = useNotificationRoot(item);
  const [isOpen, setOpen] = useState(false);
  // The id exists before the list does: aria-controls names it just while the list is open, since
  // a closed list isn't in the page.
  const listId = useId();
  const ownPubkey = useActivePubkey();
  const marks = marksOfItem(actions, item, eventScoped);
  const { unread, archived, events } = item;
  // Also works without the root, from the kinds and tags of the item's own events, so the icon may
  // change once the root arrives.
  const type = notificationItemType(root, item);
  const coordinate = notificationRepoCoordinate(root, item);
  // For a repository whose coordinate carries the reader's own pubkey, the chip beside the row
  // gives the repository's name alone. The phone's chip in the meta line is short in any case.
  const isOwn = coordinate !== undefined && decodeRepoCoordinate(coordinate)?.pubkey === ownPubkey;
  // Without a summary the list of valid statuses is undefined, which the callee takes as empty: a
  // closing isn't announced before it is known to count.
  const news = notificationActivitySummary(item, type, summary?.validStatusEventIds);
  const time = useRelativeTime(item.latestActivity);
  // A single event needs no list. Where there is none, the unread dot takes the place of the
  // toggle; otherwise the colour of the chevron tells what is unread.
  const hasList = !compact && events.length > 1;

  // The events come newest first and the opened list shows them oldest first. `reverse` changes
  // the new array made by `map`, so the item keeps its order, on which the actor list in the meta
  // line relies.
  return (
    <NotificationRowFrame
      {...{ marks, unread, archived, currentView, compact }}
      aside={coordinate && <RepoCoordinateChip coord={coordinate} repoNameOnly={isOwn} asSpan />}
      below={
        hasList &&
        isOpen && (
          <OpenedList
            id={listId}
            entries={events.map((event) => ({ event })).reverse()}
            step={ACTIVITIES_SHOWN}
          >
            {({ event }) => <NotificationActivityRow {...{ item, event, actions, currentView }} nested />}
          </OpenedList>
        )
      }
    >
      {hasList ? (
        <button
          type="button"
          className="touch-target relative z-10 flex size-5 shrink-0 items-center justify-center rounded-sm text-muted hover:bg-pressed hover:text-ink"
          aria-expanded={isOpen}
          aria-controls={isOpen ? listId : undefined}
          aria-label={`${isOpen ? "Hide" : "Show"} ${events.length} ${currentView} activities`}
          title={`${isOpen ? "Hide" : "Show"} activity`}
          onClick={() => setOpen(!isOpen)}
        >
          <ChevronRight
            aria-hidden
            className={mergeClassNames(
              "size-4 transition-transform duration-100",
              isOpen && "rotate-90",
              unread && "text-accent",
            )}
          />
        </button>
      ) : (
        <UnreadDot unread={unread} />
      )}
      <span className="flex h-5 items-center">
        <ThreadIcon type={type} status={summary?.status} compact={compact} />
      </span>
      <div className="min-w-24 grow basis-0">
        <RowLink
          to={notificationLink(item, item.unreadEventIds)}
          unread={unread}
          onOpen={marks.read}
          {...(title !== undefined && { title })}
        >
          {title === undefined ? <TitleSkeleton /> : <bdi>{shortened(title)}</bdi>}
        </RowLink>
        <MetaLine>
          {news.purpose && <NotificationPurposeBadge purpose={news.purpose} isUnread={unread} />}
          {news.unreadText && <NotificationSummaryBadge summary={news.unreadText} {...news} />}
          {coordinate && (
            <span className="md:hidden">
              <RepoCoordinateChip coord={coordinate} repoNameOnly asSpan />
            </span>
          )}
          {!compact && (
            <span className="min-w-0">
              <ActorList pubkeys={notificationActors(events)} />
            </span>
          )}
          {time && <span>active {time}</span>}
        </MetaLine>
      </div>
    </NotificationRowFrame>
  );
}

/** What stars and zaps of a repository have in common. */
function RepositoryRow({
  item,
  actions,
  compact = false,
  currentView = "inbox",
  eventScoped = false,
  icon,
  children,
}: RowProps<RepoStarNotification | RepoZapNotification> & { icon: ReactNode; children: ReactNode }) {
  const { unread, archived, repoCoord, latestActivity } = item;
  const marks = marksOfItem(actions, item, eventScoped);
  // A coordinate that can't be decoded leaves the link without a target, but the row and its chip
  // are drawn all the same.
  const repository = decodeRepoCoordinate(repoCoord);
  const time = useRelativeTime(latestActivity);
  return (
    <NotificationRowFrame {...{ marks, unread, archived, currentView, compact }}>
      <UnreadDot unread={unread} />
      <span className="flex h-5 items-center">{icon}</span>
      <div className="min-w-24 grow basis-0">
        <RowLink
          to={repository && repositoryLink(repository.pubkey, repository.identifier)}
          unread={unread}
          onOpen={marks.read}
        >
          {children}
        </RowLink>
        <MetaLine>
          {time && <span>{time}</span>}
          <RepoCoordinateChip coord={repoCoord} asSpan />
        </MetaLine>
      </div>
    </NotificationRowFrame>
  );
}

function RepoStarNotificationRow(props: RowProps<RepoStarNotification>) {
  const { events, unread, unreadEventIds } = props.item;
  // While something is unread, the sentence names just the people behind the unread stars: of
  // three stars with one unread, it names one person. Once all are read, it names everybody in the
  // item.
  const told = unread ? events.filter(({ id }) => unreadEventIds.includes(id)) : events;
  return (
    <RepositoryRow {...props} icon={<Star aria-hidden className="size-4 text-warning" />}>
      <ActorList pubkeys={notificationActors(told)} /> starred
    </RepositoryRow>
  );
}

const ZAPPERS_SHOWN = 5;

function RepoZapNotificationRow(props: RowProps<RepoZapNotification>) {
  const { events, totalSats } = props.item;
  const zappers = notificationActors(events);
  // Counts people, not zaps, because notificationActors drops repeats: eight zaps by seven people
  // give five avatars and "+2". With five people or fewer the number isn't positive and nothing is
  // added.
  const others = zappers.length - ZAPPERS_SHOWN;
  // Unlike the stars, people and amount cover the whole item, read or not. A total of zero leaves
  // the bare word "zapped".
  return (
    <RepositoryRow {...props} icon={<Zap aria-hidden className="size-4 text-warning" />}>
      <span className="inline-flex items-center gap-1 align-middle">
        {zappers.slice(0, ZAPPERS_SHOWN).map((pubkey) => (
          <UserAvatar key={pubkey} pubkey={pubkey} size="xs" noHoverCard />
        ))}
        {others > 0 && `+${others}`}
      </span>{" "}
      zapped{totalSats > 0 && ` ${satsText(totalSats)} sats`}
    </RepositoryRow>
  );
}
