/*
 * Small icons and labels that tell what a thread is, how it stands and why it is in the inbox. A
 * known status takes precedence over the plain type icon, and a merge over a closing.
 */
import {
  CircleDot,
  CircleX,
  FileDiff,
  GitMerge,
  GitPullRequest,
  type LucideIcon,
  MessageSquare,
} from "lucide-react";
import type { ItemStatus } from "@/events/threads/current-item-state";
import { StatusIcon } from "@/repo/items/item-status";
import { mergeClassNames } from "@/ui/class-names";
import type { NotificationItemType, NotificationPurpose, NotificationSummary } from "./notification-texts";

/**
 * The Record type demands an entry for each item type, so the lookup in ItemTypeIcon needs no
 * fallback.
 */
const TYPE_ICONS: Record<NotificationItemType, { icon: LucideIcon; colour: string }> = {
  issue: { icon: CircleDot, colour: "text-open" },
  pr: { icon: GitPullRequest, colour: "text-resolved" },
  patch: { icon: FileDiff, colour: "text-resolved" },
  unknown: { icon: MessageSquare, colour: "text-muted" },
};

function ItemTypeIcon({ type, compact = false }: { type: NotificationItemType; compact?: boolean }) {
  const { icon: Icon, colour } = TYPE_ICONS[type];
  return (
    <Icon aria-hidden className={mergeClassNames("shrink-0", compact ? "size-3.5" : "size-4", colour)} />
  );
}

/** The status of what a thread is about or, until it is known, its type. */
export function ThreadIcon({
  type,
  status,
  compact = false,
}: {
  type: NotificationItemType;
  status: ItemStatus | undefined;
  compact?: boolean;
}) {
  if (!status) return <ItemTypeIcon type={type} compact={compact} />;
  // A status can be known while the type isn't; the issue variant then stands in, as "unknown"
  // isn't passed on as a variant.
  const variant = type === "unknown" ? "issue" : type;
  return <StatusIcon status={status} variant={variant} className={compact ? "size-3.5" : undefined} />;
}

/** Why somebody is told of a thread. */
export function NotificationPurposeBadge({
  purpose,
  isUnread,
}: {
  purpose: NotificationPurpose;
  isUnread: boolean;
}) {
  // Returned before the styling below, so it stays in lower case and gets no accent even when
  // unread. The capitalize class would make it "New Commits Pushed".
  if (purpose === "new commits pushed") return <span>{purpose}</span>;
  return (
    <span className={mergeClassNames("font-medium capitalize", isUnread && "text-accent")}>{purpose}</span>
  );
}

/** What is new in a thread. */
export function NotificationSummaryBadge({
  summary,
  hasMerge,
  hasClosed,
}: { summary: string } & Pick<NotificationSummary, "hasMerge" | "hasClosed">) {
  // When a thread was both merged and closed, the merge wins. The colour is chosen in the same
  // order, so the two must be changed together; with neither, the icon inherits the colour of the
  // text.
  const Icon = hasMerge ? GitMerge : hasClosed ? CircleX : MessageSquare;
  const colour = hasMerge ? "text-resolved" : hasClosed ? "text-closed" : undefined;
  return (
    <span className="inline-flex items-center gap-1">
      <Icon aria-hidden className={mergeClassNames("size-3.5 shrink-0", colour)} />
      {summary}
    </span>
  );
}
