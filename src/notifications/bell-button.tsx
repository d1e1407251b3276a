/*
 * A link to the inbox, drawn as an icon button inside a tooltip. It holds no state: count and
 * loading flag come in as props, and the route alone decides whether it is marked as the current
 * page. Spinner and badge are drawn independently, so both can show at once.
 */
import { Bell, LoaderCircle } from "lucide-react";
import { Link, useLocation } from "react-router";
import { countedText } from "@/lib/number-text";
import { mergeClassNames } from "@/ui/class-names";
import { Button } from "@/ui/controls/button";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/ui/controls/tooltip";

/**
 * Loading wins over the count, so the tooltip holds back a number that the badge may already show.
 * The number isn't capped here: with 120 unread the badge reads "99+", while countedText is handed
 * 120.
 */
function tooltipText({ unreadCount, loading }: BellButtonProps): string {
  if (loading) return "Loading notifications…";
  if (unreadCount === 0) return "Notifications";
  return countedText(unreadCount, "unread notification");
}

interface BellButtonProps {
  unreadCount: number;
  loading: boolean;
}

/** Leads to the inbox. It knows nothing of notifications itself, so every page can show it from the start. */
export function BellButton({ unreadCount, loading }: BellButtonProps) {
  // Compares the whole path: somewhere below it, as at /notifications/x, the button stays a ghost
  // and has no aria-current.
  const isHere = useLocation().pathname === "/notifications";
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button variant={isHere ? "secondary" : "ghost"} size="icon" asChild>
          <Link
            to="/notifications"
            aria-busy={loading || undefined}
            aria-current={isHere ? "page" : undefined}
            className="relative"
          >
            <Bell aria-hidden />
            <span className="sr-only">{loading ? "Notifications, loading activity" : "Notifications"}</span>
            {loading && (
              <LoaderCircle
                aria-hidden
                className="absolute right-1 bottom-1 size-3 animate-spin rounded-full bg-page text-accent max-md:right-2 max-md:bottom-2"
              />
            )}
            {unreadCount > 0 && (
              <span
                className={mergeClassNames(
                  "absolute -top-0.5 left-1/2 flex h-4 min-w-4 items-center justify-center rounded-full bg-accent-fill px-1",
                  "text-[0.625rem] leading-none font-semibold text-on-accent tabular-nums max-md:top-1",
                )}
              >
                {unreadCount > 99 ? "99+" : unreadCount}
              </span>
            )}
          </Link>
        </Button>
      </TooltipTrigger>
      <TooltipContent>{tooltipText({ unreadCount, loading })}</TooltipContent>
    </Tooltip>
  );
}
