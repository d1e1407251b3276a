import { Archive, Inbox, type LucideIcon, Mail, MailOpen } from "lucide-react";
import type { ReactNode } from "react";
import { Link } from "react-router";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Skeleton } from "@/ui/controls/skeleton";
import { SwipeableRow } from "@/ui/swipeable-row";
import type { RowMarks } from "./notification-marks";
import type { NotificationView } from "./notification-views";

interface RowAction {
  /** The full name, for tooltips and screen readers. */
  label: string;
  /** What stands on the button. */
  text: string;
  icon: LucideIcon;
  run: () => void;
}

interface NotificationRowFrameProps {
  marks: RowMarks;
  unread: boolean;
  archived: boolean;
  currentView: NotificationView;
  /** What the row's actions are about, when that isn't a whole item. */
  subject?: "activity" | "group";
  compact?: boolean;
  /** At the end of the row; on a desktop it makes way for the actions. */
  aside?: ReactNode;
  /** Below the row, which stays as it is. */
  below?: ReactNode;
  children: ReactNode;
}

/** A row of the inbox with what can be done to it: by buttons, and on a phone by swiping as well. */
export function NotificationRowFrame({
  marks,
  unread,
  archived,
  currentView,
  subject,
  compact = false,
  aside,
  below,
  children,
}: NotificationRowFrameProps) {
  const named = (...words: (string | undefined)[]) => words.filter(Boolean).join(" ");
  const toggleRead: RowAction = unread
    ? { label: named("Mark", subject, "as read"), text: "Read", icon: MailOpen, run: marks.read }
    : { label: named("Mark", subject, "as unread"), text: "Unread", icon: Mail, run: marks.unread };
  const archive: RowAction = {
    label: named("Archive", subject),
    text: "Archive",
    icon: Archive,
    run: marks.archive,
  };
  const restore: RowAction = {
    label: named("Move", subject, "to inbox"),
    text: "Inbox",
    icon: Inbox,
    run: marks.restore,
  };
  const isOneLine = compact && subject === "activity";
  const isArchiveView = currentView === "archived";
  const move = isArchiveView ? restore : archive;
  const isRestored = archived && (isArchiveView || currentView === "all");
  return (
    <div>
      <SwipeableRow
        unread={unread}
        onToggleRead={toggleRead.run}
        archiveAction={
          isRestored
            ? { mode: "restore", onTrigger: restore.run }
            : { mode: "archive", onTrigger: archive.run }
        }
      >
        <div
          className={mergeClassNames(
            "group/row relative flex items-start gap-2.5 px-3 max-md:flex-wrap hover:bg-raised/60",
            compact ? "py-2" : "py-2.5 md:px-4",
          )}
        >
          {children}
          {aside && (
            <span className="mt-0.5 flex max-w-64 shrink-0 group-hover/row:invisible group-has-focus-visible/row:invisible max-md:hidden">
              {aside}
            </span>
          )}
          {/* With a mouse or the keyboard they show on the row that one is at, in the place of what stands there otherwise. */}
          <span
            className={mergeClassNames(
              "z-10 ml-auto flex shrink-0 group-hover/row:opacity-100 group-has-focus-visible/row:opacity-100 max-md:-mr-2 md:gap-1",
              "md:pointer-fine:absolute md:pointer-fine:top-2 md:pointer-fine:right-3 md:pointer-fine:opacity-0",
              isOneLine ? "max-md:-my-2.5" : "max-md:-my-1 max-md:flex-col",
            )}
          >
            <ActionButton {...toggleRead} compact={compact} />
            {currentView !== "all" && <ActionButton {...move} compact={compact} />}
          </span>
        </div>
      </SwipeableRow>
      {below}
    </div>
  );
}

function ActionButton({ label, text, icon: Icon, run, compact }: RowAction & { compact: boolean }) {
  return (
    <Button variant="ghost" size={compact ? "icon" : "sm"} title={label} aria-label={label} onClick={run}>
      <Icon aria-hidden />
      {!compact && <span className="max-lg:hidden">{text}</span>}
    </Button>
  );
}

/** Holds its place on rows that are read, so that all begin alike. */
export function UnreadDot({ unread }: { unread: boolean }) {
  return (
    <span className="flex size-5 shrink-0 items-center justify-center">
      {unread && (
        <span role="img" aria-label="Unread" title="Unread" className="size-2 rounded-full bg-accent-fill" />
      )}
    </span>
  );
}

/** What the row is called. It leads there from anywhere on the row, and opening it reads it. */
export function RowLink({
  to,
  unread,
  onOpen,
  title,
  children,
}: {
  to: string | undefined;
  unread: boolean;
  onOpen: () => void;
  title?: string;
  children: ReactNode;
}) {
  const className = mergeClassNames(
    // The title, which comes last, is cut at its own end: that of a Hebrew one is at the left.
    "wrap-anywhere after:absolute after:inset-0 max-md:line-clamp-3 md:flex md:min-h-lh md:gap-1 md:truncate md:*:last:truncate",
    unread ? "font-semibold" : "font-medium",
  );
  if (to === undefined) {
    return (
      <button
        type="button"
        className={mergeClassNames("text-left", className)}
        title={title}
        onClick={onOpen}
      >
        {children}
      </button>
    );
  }
  return (
    <Link to={to} className={mergeClassNames("hover:text-accent", className)} title={title} onClick={onOpen}>
      {children}
    </Link>
  );
}

/** In a line of text, where the title of a thread will be. */
export function TitleSkeleton() {
  return (
    <>
      <span className="sr-only">Loading title</span>
      <Skeleton className="inline-block h-4 w-40 bg-pressed align-middle" />
    </>
  );
}

export function MetaLine({ children }: { children: ReactNode }) {
  return <div className="flex flex-wrap items-center gap-x-2 gap-y-0.5 text-xs text-muted">{children}</div>;
}
