/*
 * Draws the bar above the files: the first row tells the place and leads to other refs, folders
 * and files, the second shows the newest commit with links to the history. What it shows comes
 * from the page, place and view it is given. The only state of its own is which path lacked room:
 * the breadcrumbs report that, and the finder is made compact in return. The history links carry
 * the chosen source along as a query.
 */
import { GitBranch, GitCommitHorizontal, History, Tag } from "lucide-react";
import { useCallback, useMemo, useState } from "react";
import { Link } from "react-router";
import { CiMark, CiMarksProvider } from "@/ci/runs/ci-marks";
import { shortCommitId } from "@/git/objects/commit-ids";
import type { GitCommit } from "@/git/objects/commit-objects";
import { commitTimestamp, commitTitle } from "@/git/objects/commit-text";
import { formatRelativeTime } from "@/lib/time-text";
import { commitsUrl, commitUrl, treeUrl } from "@/links/code-path";
import { useRepoContext } from "@/repo/repo-context";
import { mergeClassNames } from "@/ui/class-names";
import { buttonVariants } from "@/ui/controls/button";
import { Name } from "@/ui/name";
import { sourceQuery } from "../explorer-source";
import { type GitPage, useIsChecking } from "../git-page-frame";
import { hasRefs } from "../refs/ref-list";
import { RefSelector } from "../refs/ref-selector";
import type { ShownPlace } from "../refs/use-shown-ref";
import { GitServerStatusPopover } from "../servers/git-server-status-popover";
import { HeadCommitSkeleton, RefSelectorSkeleton } from "./code-skeletons";
import { type CodeView, splitPath } from "./code-view";
import { GoToFileFinder } from "./go-to-file-finder";
import { PathBreadcrumbs } from "./path-breadcrumbs";
import type { FullTreeListing } from "./use-full-tree-listing";

/** Where one is in the repository, the ways to elsewhere, and the newest commit there. */
export function CodeToolbar({
  page,
  place,
  view,
  headCommit,
  fullFileTree,
}: {
  page: GitPage;
  place: ShownPlace | undefined;
  view: CodeView;
  headCommit: GitCommit | undefined;
  fullFileTree: FullTreeListing;
}) {
  const { basePath, identifier } = useRepoContext();
  const isChecking = useIsChecking(page);
  const loading = view.kind === "loading";
  const currentRef = place?.linkName ?? "";
  const urlOf = useCallback((ref: string, path?: string) => treeUrl(basePath, ref, path), [basePath]);

  const path = place?.path ?? "";
  // Kept between renders because splitPath makes a new array each time, which the breadcrumbs
  // would take for a changed path. Empty segments are dropped, so "src//lib/" gives "src" and
  // "lib".
  const pathSegments = useMemo(() => splitPath(path), [path]);
  // Holds the path that was too long instead of a plain flag, so that the finding lapses by itself
  // when the path changes and no effect has to reset it.
  const [compactPath, setCompactPath] = useState<string>();
  // After "a/b/c.ts" was reported as truncated, going to "a" makes this false in the same render,
  // before the breadcrumbs report again. At the root the path is "", which differs from the
  // undefined of nothing reported.
  const searchCompact = compactPath === path;
  // Bound to the path of its render, so the breadcrumbs get a new function with each new path. A
  // report of false clears whatever path was held.
  const onTruncatedChange = useCallback(
    (truncated: boolean) => setCompactPath(truncated ? path : undefined),
    [path],
  );

  // Without refs, a skeleton stands in for the selector only while the view loads; afterwards the
  // space is given up. The finder is keyed by the ref, so what it holds for one ref is dropped
  // when another is chosen. The skeleton of the newest commit stays until the commit arrives, but
  // goes when the view is unavailable, as it might never be filled.
  return (
    <div className="rounded-lg border bg-surface">
      <div
        className={mergeClassNames(
          "flex items-center gap-x-3 rounded-t-lg px-3 py-2 max-sm:flex-wrap",
          isChecking && "checking-sweep",
        )}
      >
        {hasRefs(page.poolState) ? (
          <RefSelector
            page={page}
            place={place}
            loading={loading}
            onRefChange={(ref, source) => page.openPage(urlOf(ref), source)}
          />
        ) : (
          loading && <RefSelectorSkeleton />
        )}
        <PathBreadcrumbs
          identifier={identifier}
          pathSegments={pathSegments}
          currentRef={currentRef}
          treeUrl={urlOf}
          searchCompact={searchCompact}
          onTruncatedChange={onTruncatedChange}
        />
        <GoToFileFinder
          key={currentRef}
          fullFileTree={fullFileTree}
          currentRef={currentRef}
          treeUrl={urlOf}
          pulling={page.poolState.pulling || view.kind === "unavailable"}
          pool={page.pool}
          compact={searchCompact}
        />
        <div className="-mx-1 shrink-0 max-sm:hidden">
          <GitServerStatusPopover pool={page.pool} poolState={page.poolState} currentRef={place?.ref} />
        </div>
      </div>
      {headCommit ? (
        <HeadCommitRow commit={headCommit} currentRef={currentRef} query={sourceQuery(page.selectedSource)} />
      ) : (
        view.kind !== "unavailable" && <HeadCommitSkeleton />
      )}
    </div>
  );
}

/**
 * Links to the commit by its title and again by its short id. The id is hidden by the width of the
 * row itself, through the container query, so it also goes when a sidebar takes the room in a wide
 * window.
 */
function HeadCommitRow({
  commit,
  currentRef,
  query,
}: {
  commit: GitCommit;
  /**
   * Only the link to the commit history depends on it; branches and tags are listed for the whole
   * repository.
   */
  currentRef: string;
  /** Keeps the chosen source on the way to the other git pages. */
  query: string;
}) {
  const { basePath } = useRepoContext();
  // Built from the hash and not from the ref, so the link still leads to this commit after the
  // branch has moved on.
  const commitPath = commitUrl(basePath, commit.hash);
  // When this comes out empty, the dot after the author is left out too, so that no separator
  // hangs at the end.
  const time = formatRelativeTime(commitTimestamp(commit), { addSuffix: true });
  return (
    // Beside the sidebar of a narrow window, what the commit is about needs the room of its id.
    <div className="@container flex min-h-11 items-center gap-x-3 border-t px-3 py-1.5 text-sm max-sm:flex-wrap">
      <Link
        to={commitPath}
        className="group flex min-w-0 items-center gap-2.5 rounded-sm max-sm:grow max-sm:basis-40"
      >
        <GitCommitHorizontal className="size-4 shrink-0 text-muted" aria-hidden />
        <span className="min-w-0 md:flex md:items-baseline md:gap-2.5">
          <Name dir="auto" className="block font-medium group-hover:text-accent group-hover:underline">
            {commitTitle(commit.message)}
          </Name>
          {/* Without room for both on a phone, the author's line is the one that is cut off. */}
          <span className="flex shrink-0 text-muted max-sm:h-5 max-sm:flex-wrap-reverse max-sm:content-end max-sm:overflow-hidden">
            <span className="flex min-w-9 shrink-[9999] max-sm:shrink-0">
              <Name className="max-w-40 max-sm:max-w-24 md:@max-3xl:max-w-20">{commit.author.name}</Name>
              {time && <span>&nbsp;·&nbsp;</span>}
            </span>
            {time && <span className="truncate">{time}</span>}
          </span>
        </span>
      </Link>
      <span className="ml-auto flex shrink-0 items-center gap-3">
        <CiMarksProvider of="commits" ids={[commit.hash]}>
          <CiMark id={commit.hash} />
        </CiMarksProvider>
        <Link
          to={commitPath}
          aria-label={`Commit ${shortCommitId(commit.hash)}`}
          className="rounded-sm font-mono text-muted hover:text-accent hover:underline @max-3xl:hidden"
        >
          {shortCommitId(commit.hash)}
        </Link>
      </span>
      <nav aria-label="History" className="flex shrink-0 items-center gap-1 max-sm:-mr-2 max-sm:gap-0">
        <HistoryLink to={commitsUrl(basePath, currentRef) + query} label="View commit history" icon={History}>
          Commits
        </HistoryLink>
        <HistoryLink to={`${basePath}/branches${query}`} label="View branches" icon={GitBranch}>
          Branches
        </HistoryLink>
        <HistoryLink to={`${basePath}/tags${query}`} label="View tags" icon={Tag}>
          Tags
        </HistoryLink>
      </nav>
    </div>
  );
}

/**
 * Below the md width only the icon is left, and that is hidden from screen readers, so the title
 * has to name the link there.
 */
function HistoryLink({
  to,
  label,
  icon: Icon,
  children,
}: {
  /**
   * Complete with the query of the source: nothing is added for the default, "?source=nostr" for
   * nostr. As the query brings its own "?", the address before it must not have one.
   */
  to: string;
  label: string;
  /**
   * History is the imported icon here, not the browser's global of that name; its type stands for
   * the other icons as well.
   */
  icon: typeof History;
  children: string;
}) {
  return (
    <Link
      to={to}
      title={label}
      className={buttonVariants({ variant: "ghost", size: "sm", className: "text-muted hover:text-ink" })}
    >
      <Icon aria-hidden />
      <span className="max-md:hidden">{children}</span>
    </Link>
  );
}
