import { History } from "lucide-react";
import { Link } from "react-router";
import { badgeVariants } from "@/ui/controls/badge";

/** Marks a version that a later one has replaced; leads to the commits of the newest. */
export function OutdatedBadge({ commitsHref }: { commitsHref?: string | undefined }) {
  const content = (
    <>
      <History aria-hidden /> outdated
    </>
  );
  const className = badgeVariants({
    variant: "outline",
    className: "border-warning/30 bg-warning-soft text-warning",
  });
  if (!commitsHref) return <span className={className}>{content}</span>;
  return (
    <Link
      to={commitsHref}
      title="View the latest commits"
      className={`${className} touch-target hover:underline`}
    >
      {content}
    </Link>
  );
}
