/*
 * Draws a status line from the message that the caller passes as children, followed by a link to
 * the newer version. Whether anything is outdated isn't checked here: that is up to the caller.
 */
import { History } from "lucide-react";
import type { ReactNode } from "react";
import { Link } from "react-router";

/** Above a commit that a newer version of the work has left behind. */
export function OutdatedNotice({
  latestPath,
  latestLabel,
  children,
}: {
  latestPath: string;
  latestLabel: string;
  children: ReactNode;
}) {
  return (
    <p
      role="status"
      className="flex flex-wrap items-center gap-x-2 gap-y-1 rounded-lg border border-warning/30 bg-warning-soft px-4 py-2.5"
    >
      <History className="size-4 shrink-0 text-warning" aria-hidden />
      {children}
      <Link to={latestPath} className="touch-target text-accent hover:underline">
        {latestLabel}
      </Link>
    </p>
  );
}
