/*
 * Draws one release as a card, together with the cards that take the place of a release list that
 * is empty, unread or loading. ReleaseCard gets a release and looks up the rest on the shelf: the
 * application by coordinate, the latest mark by event id, and the paths of its links. It passes
 * the release, its source repository and the Git tags to ReleaseByline, which settles where the
 * commit link leads and whether GitTagWarning may compare tags. The element id comes from
 * releaseAnchorId, by which the list position and the sidebar find the card again.
 */
import { CloudOff, GitCommitHorizontal, LoaderCircle, Package, Tag, TriangleAlert } from "lucide-react";
import { type ReactNode, Suspense } from "react";
import { Link } from "react-router";
import { decodeRepoCoordinate, type RepoCoordinate } from "@/events/coordinates";
import type { SoftwareRelease } from "@/events/software/software-records";
import { UserLink } from "@/identity/people/user-link";
import { formatUnixTime } from "@/lib/date-text";
import { formatRelativeTime, unixToIsoTimestamp } from "@/lib/time-text";
import { withVersionPrefix } from "@/lib/version-order";
import { commitUrl } from "@/links/code-path";
import { LazyMarkdownContent } from "@/markdown/lazy-markdown-content";
import { repositoryLink } from "@/nostr/repository-link";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import { EventActionBar } from "@/repo/event-action-bar";
import { useRepoContext } from "@/repo/repo-context";
import { mergeClassNames } from "@/ui/class-names";
import { Badge } from "@/ui/controls/badge";
import { Skeleton } from "@/ui/controls/skeleton";
import { RetryButton } from "@/ui/feedback/retry-controls";
import { Name } from "@/ui/name";
import { useAnchorHighlight } from "@/ui/use-anchor-highlight";
import { builtFrom } from "./applications/application-source";
import { ReleaseAssetList } from "./release-assets";
import { releaseAnchorId } from "./release-list-position";
import { matchReleaseGitTag, type ReleaseGitTag } from "./release-versions";
import type { ReleaseShelf } from "./use-release-shelf";

interface ReleaseCardProps {
  release: SoftwareRelease;
  shelf: ReleaseShelf;
  /**
   * The level depends on what stands above the card: the list has its own h1 and passes h2, while
   * the page of a single release passes h1.
   */
  heading: "h1" | "h2" | "h3";
  /** The page that the card stands on, to which it needs no link. */
  page?: "release" | "application";
}

/**
 * The title has two halves, and a half is plain text when it would lead to the page already open.
 * With page "release" the version isn't linked, with "application" the name isn't, and in the
 * list, which passes no page, both can be.
 */
export function ReleaseCard({
  release,
  shelf: { software, gitTags, latestIds, applicationByCoordinate, pathOf },
  heading: Heading,
  page,
}: ReleaseCardProps) {
  // Undefined when the shelf has no application at that coordinate. The card still works then: the
  // title falls back to the appId without a link, and the byline gets no source, so the commit
  // link stays within the open repository.
  const application = applicationByCoordinate.get(release.applicationCoordinate);
  // Decides three things together: the coloured border, the "Latest" badge, and whether the asset
  // list is told to open by itself.
  const isLatest = latestIds.has(release.event.id);
  // The hook and the article must use the same anchor id. The article also has a tabIndex of -1,
  // without which the sidebar's bringToTop couldn't move the focus to it.
  const { ref } = useAnchorHighlight(releaseAnchorId(release));
  const name = application?.name ?? release.appId;
  // Notes are trimmed before the test, so notes of nothing but spaces or line breaks show the "No
  // release notes" text instead of an empty block. Suspense encloses the notes alone, so the
  // header and the assets are there while the Markdown renderer loads.
  return (
    <article
      id={releaseAnchorId(release)}
      ref={ref}
      tabIndex={-1}
      className={mergeClassNames(
        "scroll-mt-18 rounded-lg border bg-surface outline-none",
        isLatest && "border-open",
      )}
    >
      <header className="flex flex-wrap items-start gap-x-2 pt-3 pr-2 pl-4">
        <div className="min-w-0 flex-1 basis-40">
          <div className="flex flex-wrap items-center gap-x-2 gap-y-1">
            <Heading className="text-lg font-semibold [overflow-wrap:anywhere]">
              {application && page !== "application" ? (
                <Link to={pathOf(application)} className="hover:text-accent">
                  {name}
                </Link>
              ) : (
                name
              )}{" "}
              {page !== "release" ? (
                <Link to={pathOf(release)} className="hover:text-accent">
                  {release.version}
                </Link>
              ) : (
                release.version
              )}
            </Heading>
            {isLatest && <Badge className="bg-open-soft text-open">Latest</Badge>}
            {release.channel !== "main" && (
              <Badge variant="outline">
                <Name>{release.channel}</Name>
              </Badge>
            )}
          </div>
          <ReleaseByline release={release} source={application && builtFrom(application)} gitTags={gitTags} />
        </div>
        <EventActionBar event={release.event} className="ml-auto" />
      </header>
      <div className="px-4 pt-3 pb-4">
        {release.notes.trim() ? (
          <Suspense fallback={<NotesSkeleton />}>
            <LazyMarkdownContent content={release.notes} />
          </Suspense>
        ) : (
          <p className="text-muted italic">No release notes provided.</p>
        )}
      </div>
      <ReleaseAssetList release={release} software={software} opensByItself={isLatest} />
    </article>
  );
}

/**
 * Tells who released what, when and from which commit. A release without a commit gets neither the
 * commit link nor a tag warning, as there is nothing to compare.
 */
function ReleaseByline({
  release,
  source,
  gitTags,
}: {
  release: SoftwareRelease;
  /**
   * Undefined while the tags aren't known, in which case no warning is shown at all, rather than a
   * claim that the tag is missing.
   */
  source: RepoCoordinate | undefined;
  /** Those of the repository that is open. */
  gitTags: readonly ReleaseGitTag[] | undefined;
}) {
  const { basePath, repo } = useRepoContext();
  const { version, commit } = release;
  // Set only when the application names a source that is not among the coordinates of this
  // repository's confirmed maintainers. A source under any of those coordinates counts as the open
  // repository, even if it isn't the one in the address.
  const elsewhere =
    source && !repo.confirmedMaintainerCoordinates.includes(source)
      ? decodeRepoCoordinate(source)
      : undefined;
  // A commit has to be opened in the repository that contains it, so a release built elsewhere
  // links there and all others link below the open repository's path. The same value keeps
  // GitTagWarning away from foreign releases, since gitTags belong to the open repository and say
  // nothing about them.
  const sourcePath = elsewhere ? repositoryLink(elsewhere.pubkey, elsewhere.identifier) : basePath;
  const { created_at } = release.event;
  // When this gives no text, the whole time element is left out.
  const time = formatRelativeTime(created_at, { addSuffix: true });
  // The link shows the first 12 characters of the commit, while its address and its title carry
  // the full id.
  return (
    <div className="mt-1 flex flex-wrap items-center gap-x-1.5 gap-y-1 text-sm text-muted">
      <UserLink pubkey={release.pubkey} nameClassName="font-medium text-ink" />
      <span>released this</span>
      {time && (
        <time
          dateTime={unixToIsoTimestamp(created_at)}
          title={formatUnixTime(created_at, "MMM d, yyyy 'at' h:mm a") ?? undefined}
        >
          {time}
        </time>
      )}
      <span aria-hidden className="max-sm:hidden">
        ·
      </span>
      <span className="inline-flex min-w-0 items-center gap-1">
        <Tag className="size-3.5 shrink-0" aria-hidden />
        <Name>{withVersionPrefix(version)}</Name>
      </span>
      {commit && (
        <>
          <span aria-hidden className="max-sm:hidden">
            ·
          </span>
          <Link
            to={commitUrl(sourcePath, commit)}
            title={commit}
            className="inline-flex items-center gap-1 font-mono text-xs hover:text-accent"
          >
            <GitCommitHorizontal className="size-3.5" aria-hidden />
            {commit.slice(0, 12)}
          </Link>
          {gitTags && !elsewhere && <GitTagWarning version={version} commit={commit} gitTags={gitTags} />}
        </>
      )}
    </div>
  );
}

/** Says when the repository's own tag doesn't stand for what the release says it was built from. */
function GitTagWarning({
  version,
  commit,
  gitTags,
}: {
  version: string;
  commit: string;
  gitTags: readonly ReleaseGitTag[];
}) {
  // The comparison ignores a leading "v" before a digit and the letter case of commit ids. Version
  // 1.4.0 with a tag "V1.4.0" on the same commit matches and shows nothing; the same tag on
  // another commit gives a "mismatch" and the text "Tag points elsewhere".
  const match = matchReleaseGitTag(version, commit, gitTags);
  if (match.status === "match") return null;
  // Only the "missing-tag" result comes without a tag, so match.tag may be read just where this is
  // false. TypeScript narrows the type through this constant.
  const isMissing = match.status === "missing-tag";
  return (
    <Badge
      className="bg-warning-soft text-warning"
      title={
        isMissing
          ? `No Git tag matches release version ${version}`
          : `Git tag ${match.tag.name} peels to ${match.tag.commitId}, not ${commit}`
      }
    >
      <TriangleAlert aria-hidden />
      {isMissing ? "Git tag not found" : "Tag points elsewhere"}
    </Badge>
  );
}

function NotesSkeleton() {
  return (
    <div className="space-y-2">
      <Skeleton className="h-4 w-4/5" />
      <Skeleton className="h-4 w-3/5" />
    </div>
  );
}

/** Takes what can be done about it. */
export function NoReleasesCard({ children }: { children?: ReactNode }) {
  // The list passes a button for adding a release as children when publishing is available, and
  // nothing otherwise.
  return (
    <div className="flex flex-col items-center gap-2 rounded-lg border border-dashed px-4 py-12 text-center">
      <Package className="size-8 text-muted" aria-hidden />
      <p className="font-semibold">No releases</p>
      <p className="text-muted">No releases were found on this repository’s relays or Zapstore.</p>
      {children}
    </div>
  );
}

/** In the place of a list that may well have entries. */
export function UnreadReleasesCard({ reading, onRetry }: { reading: Reading; onRetry: () => void }) {
  // An empty result proves little while relays are unread, so the text tells two cases apart: no
  // relay could be read, or those that answered had nothing. Both offer a retry.
  return (
    <div className="flex flex-col items-center gap-3 rounded-lg border border-dashed px-4 py-12 text-center">
      <CloudOff className="size-8 text-muted" aria-hidden />
      <p>
        {reading === "unread"
          ? "None of this repository’s relays could be read."
          : "Nothing found on the relays that answered."}
      </p>
      <RetryButton onRetry={onRetry} />
    </div>
  );
}

/** Below those that are known. */
export function LoadingOlderReleases() {
  return (
    <p role="status" className="flex items-center justify-center gap-2 text-sm text-muted">
      <LoaderCircle aria-hidden className="size-4 animate-spin" />
      Loading older releases…
    </p>
  );
}

export function ReleasesLoadingCard() {
  // Two placeholder cards share one status label, so assistive technology gets a single message.
  // The strings serve only as React keys.
  return (
    <div role="status" aria-label="Loading releases" className="space-y-4">
      {["first", "second"].map((card) => (
        <div key={card} className="rounded-lg border bg-surface p-4">
          <Skeleton className="h-6 w-48 max-w-2/3" />
          <Skeleton className="mt-2 h-4 w-72 max-w-4/5" />
          <Skeleton className="mt-5 h-4 w-4/5" />
          <Skeleton className="mt-2 h-4 w-3/5" />
        </div>
      ))}
    </div>
  );
}
