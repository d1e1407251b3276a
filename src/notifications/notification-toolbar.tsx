/*
 * Draws the controls for a list of notifications: the choice of view, the choice of grouping and
 * two buttons for bulk actions. From the `md` width up, the view is a row of tabs and the grouping
 * a switch; below it two selects take their place. CSS alone hides one set or the other, so both
 * can be in the page at once and must get the same props. No choice is stored here: the current
 * one comes in as a prop, and a new one goes out through a callback.
 */
import { Archive, BellDot, CheckCheck, Inbox, type LucideIcon, Mails } from "lucide-react";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { Button } from "@/ui/controls/button";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "@/ui/controls/select";
import { ToggleGroup, ToggleGroupItem } from "@/ui/controls/toggle-group";
import {
  NOTIFICATION_GROUPINGS,
  NOTIFICATION_VIEWS,
  type NotificationGrouping,
  type NotificationView,
  parseNotificationGroup,
  parseNotificationView,
} from "./notification-views";

/**
 * As a Record over the views, this stops compiling when a view is added without an icon; the same
 * holds for the labels below.
 */
export const VIEW_ICONS: Record<NotificationView, LucideIcon> = {
  inbox: Inbox,
  unread: BellDot,
  archived: Archive,
  all: Mails,
};

const VIEW_LABELS: Record<NotificationView, string> = {
  inbox: "Inbox",
  unread: "Unread",
  archived: "Archived",
  all: "All",
};

/**
 * The description is a tooltip of the wide switch; the select on a phone shows the label alone.
 */
const GROUPING_LABELS: Record<NotificationGrouping, { label: string; description: string }> = {
  root: { label: "Item", description: "Group notifications by root item" },
  user: { label: "User", description: "Group notifications by user" },
  activity: { label: "Activity", description: "Show individual notification activity" },
};

/**
 * The icon is renamed with a capital because JSX takes a lowercase name for an HTML element.
 */
function NotificationTabButton({
  active,
  onClick,
  icon: Icon,
  label,
  badge,
}: {
  active: boolean;
  onClick: () => void;
  icon: LucideIcon;
  label: string;
  /**
   * A number is drawn as it is, zero included, so a caller passes undefined for no badge.
   */
  badge?: number | undefined;
}) {
  // The negative margin lets the button overlap the line under the tabs by one pixel, so that the
  // accent border of the active tab covers it.
  return (
    <button
      type="button"
      aria-current={active ? "page" : undefined}
      onClick={onClick}
      className={mergeClassNames(
        "-mb-px inline-flex h-9 items-center gap-1.5 border-b-2 px-2.5 text-sm whitespace-nowrap transition-colors duration-100",
        active
          ? "border-accent font-medium text-ink"
          : "border-transparent text-muted hover:border-line-strong hover:text-ink",
      )}
    >
      <Icon aria-hidden className="size-4" />
      {label}
      {badge !== undefined && (
        <Badge variant={active ? "default" : "secondary"} className="px-1.5">
          {badge}
        </Badge>
      )}
    </button>
  );
}

interface ViewChoice {
  view: NotificationView;
  onView: (view: NotificationView) => void;
  /**
   * At zero, neither the badge nor the number in brackets is shown.
   */
  unreadCount: number;
}

/** The views side by side, where there is room. */
export function NotificationTabs({ view, onView, unreadCount }: ViewChoice) {
  // Tabs stand in the order of NOTIFICATION_VIEWS. Pressing the active one calls `onView` again
  // with the same view.
  return (
    <nav aria-label="Notification view" className="flex gap-1 border-b max-md:hidden">
      {NOTIFICATION_VIEWS.map((each) => (
        <NotificationTabButton
          key={each}
          active={each === view}
          onClick={() => onView(each)}
          icon={VIEW_ICONS[each]}
          label={VIEW_LABELS[each]}
          badge={each === "unread" && unreadCount > 0 ? unreadCount : undefined}
        />
      ))}
    </nav>
  );
}

interface GroupingChoice {
  group: NotificationGrouping;
  onGroup: (group: NotificationGrouping) => void;
}

export function NotificationGroupingSwitch({ group, onGroup }: GroupingChoice) {
  // A group of type "single" reports an empty text when the chosen button is pressed again.
  // Without the check, a second press on "User" would be parsed to the default and regroup by
  // item; with it, the grouping stays, since `value` comes from the prop.
  return (
    <div className="flex items-center gap-2 text-sm text-muted max-md:hidden">
      Group by
      <ToggleGroup
        type="single"
        size="sm"
        value={group}
        // An empty text would mean that nothing is chosen.
        onValueChange={(value) => value && onGroup(parseNotificationGroup(value))}
        aria-label="Notification grouping"
      >
        {NOTIFICATION_GROUPINGS.map((each) => (
          <ToggleGroupItem key={each} value={each} title={GROUPING_LABELS[each].description}>
            {GROUPING_LABELS[each].label}
          </ToggleGroupItem>
        ))}
      </ToggleGroup>
    </div>
  );
}

/** Both choices on a phone. */
export function NotificationSelects({
  view,
  onView,
  unreadCount,
  group,
  onGroup,
}: ViewChoice & GroupingChoice) {
  // With four unread events this reads "Unread (4)", the select's counterpart to the badge on the
  // tab.
  const viewLabel = (each: NotificationView) =>
    each === "unread" && unreadCount > 0 ? `${VIEW_LABELS.unread} (${unreadCount})` : VIEW_LABELS[each];
  // The visible captions are hidden from screen readers because each trigger carries its own label
  // and would otherwise be announced twice. The selects report plain text, which the parsers turn
  // back into a typed view or grouping.
  return (
    <div className="grid w-full grid-cols-2 gap-2 text-xs text-muted md:hidden">
      <div className="space-y-1">
        <span aria-hidden>View</span>
        <Select value={view} onValueChange={(value) => onView(parseNotificationView(value))}>
          <SelectTrigger aria-label="Notification view">
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {NOTIFICATION_VIEWS.map((each) => (
              <SelectItem key={each} value={each}>
                {viewLabel(each)}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </div>
      <div className="space-y-1">
        <span aria-hidden>Group by</span>
        <Select value={group} onValueChange={(value) => onGroup(parseNotificationGroup(value))}>
          <SelectTrigger aria-label="Notification grouping">
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {NOTIFICATION_GROUPINGS.map((each) => (
              <SelectItem key={each} value={each}>
                {GROUPING_LABELS[each].label}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </div>
    </div>
  );
}

export function BulkActions({
  onReadAll,
  onArchiveAll,
}: {
  onReadAll: () => void;
  onArchiveAll: () => void;
}) {
  // What "all" covers is up to the callbacks, which run at the first press without a question
  // asked here. On a phone the buttons share the full width.
  return (
    <div className="ml-auto flex gap-2 max-md:w-full max-md:flex-wrap max-md:[&>*]:grow">
      <Button variant="outline" size="sm" onClick={onReadAll}>
        <CheckCheck aria-hidden />
        Mark all read
      </Button>
      <Button variant="outline" size="sm" onClick={onArchiveAll}>
        <Archive aria-hidden />
        Archive all
      </Button>
    </div>
  );
}
