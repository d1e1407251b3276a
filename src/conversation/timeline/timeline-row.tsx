import type { NostrEvent } from "applesauce-core/helpers/event";
import { Clock } from "lucide-react";
import type { ReactNode } from "react";
import { formatUnixTime } from "@/lib/date-text";
import { useRelativeTime } from "@/ui/ticking-time";

/** When something was said or done, in words; exactly on a second look. */
export function EventTime({ event: { created_at } }: { event: Pick<NostrEvent, "created_at"> }) {
  return (
    <time
      title={formatUnixTime(created_at, "PPpp") ?? undefined}
      className="inline-flex min-w-0 items-center gap-1 text-muted"
    >
      <Clock className="size-3 shrink-0" aria-hidden />
      {useRelativeTime(created_at)}
    </time>
  );
}

/** For what stands above an entry. Where text is large, the actions move below who wrote it. */
export const ENTRY_HEADER_CLASSES = "flex min-w-0 flex-wrap items-center gap-x-2";

/** For who wrote an entry, with a picture of size "md", and when: what doesn't fit beside the name stands below it. */
export const ENTRY_AUTHOR_CLASSES =
  "flex min-w-0 flex-1 basis-36 flex-wrap items-center gap-x-2 pl-9.5 text-sm max-sm:[&_time]:text-xs [&>:first-child]:-ml-9.5";

/** For the actions beside an entry, which leave a phone's width to what it says. */
export const ENTRY_ACTIONS_CLASSES = "ml-auto flex shrink-0 items-center text-muted max-md:[&_button]:w-8";

/** One thing that happened to an item, between the comments on it. */
export function TimelineRow({
  icon,
  actions,
  details,
  children,
}: {
  icon: ReactNode;
  /** Who did what and when. */
  children: ReactNode;
  /** What else there is to say, on lines of their own. */
  details?: ReactNode;
  /** What the reader can do with it. */
  actions?: ReactNode;
}) {
  return (
    <div className="flex min-w-0 gap-3 text-sm">
      <span className="mt-0.5 flex size-7 shrink-0 items-center justify-center rounded-full border bg-surface text-muted [&>svg]:size-3.5">
        {icon}
      </span>
      <div className="min-w-0 flex-1 space-y-1 pb-1">
        <div className="flex flex-wrap items-start gap-x-3">
          <div className="flex min-w-0 flex-1 basis-36 flex-wrap items-center gap-x-1.5 gap-y-1 pt-1">
            {children}
          </div>
          {actions && <div className={ENTRY_ACTIONS_CLASSES}>{actions}</div>}
        </div>
        {details}
      </div>
    </div>
  );
}
