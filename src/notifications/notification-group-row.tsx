/*
 * Gathers what one person did into a row that opens to list the single activities. The marks of
 * the row reach all of the group's events, whereas those of an opened activity reach only its own
 * event. Whether it is open is state of the row itself and starts as closed; the list is mounted
 * only while open.
 */
import { ChevronRight } from "lucide-react";
import { useId, useState } from "react";
import { UserAvatar } from "@/identity/people/user-avatar";
import { UserName } from "@/identity/people/user-link";
import { countedText } from "@/lib/number-text";
import { mergeClassNames } from "@/ui/class-names";
import { useRelativeTime } from "@/ui/ticking-time";
import { narrowNotificationItem } from "./model/notification-items";
import { NotificationActivityRow } from "./notification-activity-row";
import { marksOfEvents } from "./notification-marks";
import { MetaLine, NotificationRowFrame, UnreadDot } from "./notification-row-frame";
import { NotificationRow } from "./notification-rows";
import type { NotificationActivity, NotificationUserGroup, NotificationView } from "./notification-views";
import { OpenedList } from "./opened-list";
import type { NotificationActions } from "./read-state/use-notifications";

/** How many of somebody's activities are shown at first, and how many more at a time. */
const ACTIVITY_STEP = 10;

interface GroupRowProps {
  group: NotificationUserGroup;
  actions: NotificationActions;
  currentView: NotificationView;
}

/** All that one person did, which opens below their name. */
export function NotificationGroupRow({ group, actions, currentView }: GroupRowProps) {
  // The text below the name counts eventIds and rootCount: 12 events in 3 threads are 12
  // notifications across 3 items.
  const { pubkey, eventIds, unreadEventIds, rootCount, latestActivity, activities } = group;
  const [isOpen, setOpen] = useState(false);
  // Ties the button to the list for screen readers. aria-controls is set only while open, since no
  // element has this id otherwise.
  const listId = useId();
  const time = useRelativeTime(latestActivity);
  // One unread event is enough to make the whole group unread, and marking it as read then covers
  // all its events, those already read included.
  const unread = unreadEventIds.length > 0;
  return (
    <NotificationRowFrame
      marks={marksOfEvents(actions, eventIds)}
      unread={unread}
      archived={currentView === "archived"}
      currentView={currentView}
      subject="group"
      below={
        isOpen && (
          <OpenedList id={listId} entries={activities} step={ACTIVITY_STEP}>
            {(activity) => <GroupActivity {...activity} {...{ actions, currentView }} />}
          </OpenedList>
        )
      }
    >
      <UnreadDot unread={unread} />
      <UserAvatar pubkey={pubkey} size="md" noHoverCard className="mt-0.5" />
      <div className="min-w-24 grow basis-0">
        <button
          type="button"
          className={mergeClassNames(
            "flex max-w-full items-center gap-1 text-left after:absolute after:inset-0 hover:text-accent",
            unread ? "font-semibold" : "font-medium",
          )}
          aria-expanded={isOpen}
          aria-controls={isOpen ? listId : undefined}
          onClick={() => setOpen(!isOpen)}
        >
          <UserName pubkey={pubkey} noHoverCard className="truncate" />
          <ChevronRight
            aria-hidden
            className={mergeClassNames(
              "size-4 shrink-0 text-muted transition-transform duration-100",
              isOpen && "rotate-90",
            )}
          />
        </button>
        <MetaLine>
          {countedText(eventIds.length, "notification")} across {countedText(rootCount, "item")}
          {time && ` · active ${time}`}
        </MetaLine>
      </div>
    </NotificationRowFrame>
  );
}

/**
 * Draws one activity in the opened list, with the actions and the view passed through unchanged.
 */
function GroupActivity({
  item,
  event,
  ...rest
}: NotificationActivity & Pick<GroupRowProps, "actions" | "currentView">) {
  // These rows aren't nested, so each names its thread: the group says who acted, but not where.
  if (item.kind === "thread") return <NotificationActivityRow {...{ item, event }} {...rest} />;
  // A star or zap item can hold events of several people. It is narrowed to this one, and
  // eventScoped makes the marks go by event id; marks by root would reach the others too.
  return <NotificationRow item={narrowNotificationItem(item, [event])} compact eventScoped {...rest} />;
}
