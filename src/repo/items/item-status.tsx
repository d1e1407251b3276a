import {
  CircleCheck,
  CircleDashed,
  CircleDot,
  CircleX,
  FileDiff,
  GitMerge,
  GitPullRequest,
  type LucideIcon,
  Trash2,
} from "lucide-react";
import type { ItemStatus } from "@/events/threads/current-item-state";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";

/** Whose status it is: issues and pull requests name and draw some of them differently. */
export type ItemStatusVariant = "issue" | "pr" | "patch";

type ItemStatusStyle = {
  label: string;
  icon: LucideIcon;
  /** The colour of icon and text. */
  text: string;
  /** Tinted background, text and border, for badges and chosen filters. */
  badge: string;
  /** The colour in lists that have more to say than the status: only what is under way or done stands out. */
  quiet: string;
};

/** In the order in which filters offer them. */
export const ITEM_STATUS_STYLES: Record<ItemStatus, ItemStatusStyle> = {
  open: {
    label: "Open",
    icon: CircleDot,
    text: "text-open",
    badge: "border-open/25 bg-open-soft text-open",
    quiet: "text-open",
  },
  draft: {
    label: "Draft",
    icon: CircleDashed,
    text: "text-warning",
    badge: "border-warning/25 bg-warning-soft text-warning",
    quiet: "text-muted",
  },
  resolved: {
    label: "Resolved",
    icon: CircleCheck,
    text: "text-resolved",
    badge: "border-resolved/25 bg-resolved-soft text-resolved",
    quiet: "text-resolved",
  },
  closed: {
    label: "Closed",
    icon: CircleX,
    text: "text-closed",
    badge: "border-closed/25 bg-closed-soft text-closed",
    quiet: "text-muted",
  },
  deleted: {
    label: "Deleted",
    icon: Trash2,
    text: "text-muted",
    badge: "border-line bg-raised text-muted",
    quiet: "text-muted",
  },
};

type StatusOverrides = Partial<Record<ItemStatus, Pick<ItemStatusStyle, "label" | "icon">>>;

export const PR_STATUS_OVERRIDES: StatusOverrides = { resolved: { label: "Merged", icon: GitMerge } };

/** In lists that mix issues with pull requests and patches, open ones are told apart too. */
const MIXED_LIST_OVERRIDES: Record<ItemStatusVariant, StatusOverrides> = {
  issue: {},
  pr: { ...PR_STATUS_OVERRIDES, open: { label: "Open", icon: GitPullRequest } },
  patch: { open: { label: "Open (Patch)", icon: FileDiff } },
};

type StatusProps = { status: ItemStatus; variant?: "issue" | "pr"; className?: string };

export function itemStatusStyle(status: ItemStatus, variant: "issue" | "pr"): ItemStatusStyle {
  return { ...ITEM_STATUS_STYLES[status], ...(variant === "pr" ? PR_STATUS_OVERRIDES[status] : undefined) };
}

export function ItemStatusIcon({ status, variant = "issue", className }: StatusProps) {
  const { icon: Icon, text } = itemStatusStyle(status, variant);
  return <Icon className={mergeClassNames("size-3.5 shrink-0", text, className)} aria-hidden />;
}

export function ItemStatusBadge({ status, variant = "issue", className }: StatusProps) {
  const { icon: Icon, label, badge } = itemStatusStyle(status, variant);
  return (
    <Badge variant="outline" className={mergeClassNames(badge, className)}>
      <Icon aria-hidden />
      {label}
    </Badge>
  );
}

/** The status as an icon that says itself what it means, for rows without a label beside it. */
export function StatusIcon({
  status,
  variant = "issue",
  className,
}: {
  status: ItemStatus;
  variant?: ItemStatusVariant;
  className?: string;
}) {
  const { icon: Icon, label } = MIXED_LIST_OVERRIDES[variant][status] ?? ITEM_STATUS_STYLES[status];
  return (
    <span role="img" aria-label={label} title={label} className="inline-flex shrink-0">
      <Icon className={mergeClassNames("size-4", ITEM_STATUS_STYLES[status].quiet, className)} aria-hidden />
    </span>
  );
}
