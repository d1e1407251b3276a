/*
 * Shows the newest release of a repository as a card with three links: the heading and the last
 * row lead to the list of releases, the middle one to the release itself by its anchor there. The
 * data comes from two context hooks, and the card keeps no state of its own. Without a release it
 * renders nothing.
 */
import { Package, Tag } from "lucide-react";
import { Link } from "react-router";
import { formatRelativeTime, unixToIsoTimestamp } from "@/lib/time-text";
import { withVersionPrefix } from "@/lib/version-order";
import { useReleaseSummary, useRepoContext } from "@/repo/repo-context";
import { Badge } from "@/ui/controls/badge";
import { Name } from "@/ui/name";

/** The newest release of the repository's software, if it has any. */
export function LatestReleaseCard() {
  // Both hooks must stay above the early return, since React needs the same hooks in the same
  // order on every render.
  const { basePath } = useRepoContext();
  const releaseSummary = useReleaseSummary();
  // The application may be missing although there is a release, so its name is read with care
  // below and the dot appears only between two texts that both exist.
  const { latestRelease: release, latestApplication: application } = releaseSummary;
  if (!release) return null;

  const label = withVersionPrefix(release.version);
  // The exact moment goes into the time element's attribute for machines, while readers see the
  // relative text. If that text is empty, the whole element is left out.
  const time = unixToIsoTimestamp(release.event.created_at);
  const relativeTime = formatRelativeTime(release.event.created_at, { addSuffix: true });
  return (
    <section aria-label="Latest release" className="rounded-lg border bg-surface">
      <Link
        to={`${basePath}/releases`}
        className="flex items-center gap-2 px-4 pt-3 font-semibold hover:text-accent"
      >
        <Package className="size-4 text-muted" aria-hidden /> Releases
      </Link>
      <Link
        to={`${basePath}/releases#release-${release.event.id}`}
        className="mx-2 my-1.5 block rounded-md px-2 py-1.5 hover:bg-raised active:bg-pressed"
      >
        <span className="flex items-center gap-2">
          <Tag className="size-4 shrink-0 text-open" aria-hidden />
          <span className="truncate font-mono font-medium">
            <span className="sr-only">View release </span>
            {label}
          </span>
          {release.channel === "main" ? (
            <Badge className="bg-open-soft text-open">Latest</Badge>
          ) : (
            <Badge variant="outline">
              <Name>{release.channel}</Name>
            </Badge>
          )}
        </span>
        <span className="mt-0.5 block pl-6 text-sm text-muted">
          {application?.name}
          {application && relativeTime && " · "}
          {relativeTime && <time dateTime={time}>{relativeTime}</time>}
        </span>
      </Link>
      <Link
        to={`${basePath}/releases`}
        className="block rounded-b-lg border-t px-4 py-2 text-sm text-muted hover:bg-raised hover:text-ink max-md:py-3"
      >
        View all
      </Link>
    </section>
  );
}
