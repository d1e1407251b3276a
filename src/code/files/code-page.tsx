/*
 * Turns the ref and path of the address into a place and a view, and draws the toolbar, the
 * warnings and whatever that view calls for: a listing, a file, a placeholder or a notice.
 * CodePage holds the data and passes it down; CodeViewContent only picks what to draw for views
 * that can be shown. An unavailable view stays with CodePage, which hands the panel or the notice
 * the recovery for another attempt. Whether people have moved about in the browser goes down by
 * context, since the notice that needs to know sits several levels below.
 */
import { TriangleAlert } from "lucide-react";
import { type ReactNode, useCallback, useRef } from "react";
import { Link } from "react-router";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { useReadRecovery } from "@/git/pool/use-read-recovery";
import { treeUrl } from "@/links/code-path";
import type { RepoSubPageRoute } from "@/links/repository-sub-page";
import { useRepoContext } from "@/repo/repo-context";
import { buttonVariants } from "@/ui/controls/button";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { GitPageFrame, useGitPage } from "../git-page-frame";
import { useRetryOnArrival } from "../refs/use-retry-on-arrival";
import { placeLabel, type ShownPlace } from "../refs/use-shown-ref";
import type { CodeUnavailableDetail } from "../servers/code-unavailable";
import { CodeUnavailablePanel } from "../servers/code-unavailable-panel";
import { HasMovedContext, useArrival, useHasMoved } from "./arrive-at-place";
import { chooseReadme } from "./choose-readme";
import { RepoCodeSidebar } from "./code-sidebar";
import { FileRowsSkeleton } from "./code-skeletons";
import { CodeToolbar } from "./code-toolbar";
import { type CodeView, splitPath } from "./code-view";
import { FileTreeRows } from "./file-tree-rows";
import { FileViewer } from "./file-viewer";
import { LinkNotice } from "./link-notice";
import { ReadmeCard } from "./readme-card";
import { SiblingFiles } from "./sibling-files";
import { StateWarnings } from "./state-warnings";
import { useCodeView } from "./use-code-view";
import { useFullTreeListing } from "./use-full-tree-listing";

/** The files of a repository: a directory or a file, at any branch, tag or commit. */
export function CodePage({ route: { treeRefAndPath } }: { route: RepoSubPageRoute<"code"> }) {
  const { identifier, repo } = useRepoContext();
  const page = useGitPage();
  const { pool, poolState, selectedSource } = page;
  const { place, view, headCommit, reload } = useCodeView(pool, poolState, treeRefAndPath);
  const path = place?.path ?? "";
  // Turns true when the address first changes and stays so, so a freshly opened page doesn't pull
  // the focus to a notice. It is held up here because the notices below come and go with the views
  // and would forget it.
  const hasMoved = useHasMoved(treeRefAndPath);
  const fullFileTree = useFullTreeListing(pool, place?.commitId, place?.linkName);

  // A final view doesn't count as failed, since another attempt can't change it. The pool's own
  // loading and pulling count as busy even when the view is already unavailable. The subject
  // changes with either the source or the address.
  const recovery = useReadRecovery(pool, {
    subject: `${selectedSource} ${treeRefAndPath}`,
    failed: view.kind === "unavailable" && !view.isFinal,
    busy: view.kind === "loading" || poolState.loading || poolState.pulling,
    context: view.kind === "unavailable" ? retryContext(view.detail) : undefined,
    reload,
  });
  useRetryOnArrival(poolState, place, recovery);

  // Until it is known where the ref ends and the path begins, more than one segment is taken for a path.
  const isRoot = place ? path === "" : !treeRefAndPath?.includes("/");
  const name = repo.name || identifier;
  // With the name "demo" and the path "src/a.ts" this gives "demo/src/a.ts", and the title adds
  // the label of the place. Without a place the path is empty and the title is the bare name.
  const subject = path ? `${name}/${path}` : name;
  return (
    <GitPageFrame
      title={place ? `${subject} at ${placeLabel(place)}` : name}
      description={repo.description || `Browse the source code of ${name}`}
      aside={isRoot ? <RepoCodeSidebar repo={repo} /> : undefined}
    >
      <CodeToolbar
        page={page}
        place={place}
        view={view}
        headCommit={headCommit}
        fullFileTree={fullFileTree}
      />
      <StateWarnings page={page} place={place} headCommit={headCommit} />
      {view.kind !== "unavailable" ? (
        <HasMovedContext value={hasMoved}>
          <CodeViewContent pool={pool} place={place} view={view} />
        </HasMovedContext>
      ) : view.detail ? (
        <CodeUnavailablePanel
          detail={view.detail}
          urls={poolState.urls}
          cloneUrls={repo.cloneUrls}
          graspCloneUrls={repo.graspCloneUrls}
          recovery={recovery}
        />
      ) : (
        <Notice>
          <TriangleAlert className="size-6 text-muted" aria-hidden />
          <p role="alert">{view.message}</p>
          {!view.isFinal && <RetryControls recovery={recovery} />}
        </Notice>
      )}
    </GitPageFrame>
  );
}

/** Why a later attempt may succeed by itself; an address that names no ref has to be mended first. */
function retryContext(detail: CodeUnavailableDetail | undefined) {
  if (!detail) return undefined;
  // Any kind but these two counts as "availability", including one that is added later.
  return detail.kind === "fetch-failed" || detail.kind === "no-servers" ? "connection" : "availability";
}

/**
 * Each early return narrows the type of the view, so that only a file is left after the directory
 * and its entry and siblings can be read. A new kind of view needs its own return before that
 * point.
 */
function CodeViewContent({
  pool,
  place,
  view,
}: {
  pool: GitServerPool | undefined;
  place: ShownPlace | undefined;
  view: Exclude<CodeView, { kind: "unavailable" }>;
}) {
  const { basePath, cloneUrls } = useRepoContext();
  // There may be no place yet while the view is loading; the empty defaults spare the code below a
  // check for each value.
  const { linkName: currentRef = "", path = "", commitId = "" } = place ?? {};
  const urlOf = useCallback((ref: string, path?: string) => treeUrl(basePath, ref, path), [basePath]);
  // Spread into the listings, so a new object at each render does no harm: only its parts reach
  // them, and urlOf stays the same function until basePath changes.
  const files = { currentRef, treeUrl: urlOf, pool };

  if (view.kind === "loading") return <FilesPlaceholder />;
  if (view.kind === "nothing") {
    // Even the empty path of the root counts as a place for the notice, as only undefined turns
    // its arrival off.
    return (
      <Notice path={path}>
        <h2 className="text-lg font-semibold">Path not found</h2>
        <p className="text-muted">
          <code className="font-mono text-ink">{path || "/"}</code> does not exist at ref{" "}
          <code className="font-mono text-ink">{place && placeLabel(place)}</code>
        </p>
        <Link to={urlOf(currentRef)} className={buttonVariants({ variant: "outline" })}>
          Back to root
        </Link>
      </Notice>
    );
  }
  // The commit goes along with the name of the ref, because a branch can move on to another commit
  // while the id stays with the same files.
  const origin = { pool, commitHash: commitId, gitRef: currentRef, cloneUrls };
  if (view.kind === "directory") {
    // Chosen by names and types alone, without reading a file. Of "README.de.md" and "README.md"
    // the second wins, wherever it stands in the listing. It may be a symbolic link, and without a
    // match there is no card.
    const readme = chooseReadme(view.entries);
    return (
      <>
        <FileTreeRows {...files} entries={view.entries} currentPath={path} />
        {readme && <ReadmeCard {...origin} entry={readme} />}
      </>
    );
  }
  const { entry, siblings } = view;
  // The siblings belong to the directory around the file: "src/lib/a.ts" gives "src/lib", and
  // "a.ts" at the root gives "". The key makes the viewer and the link notice start afresh for
  // each path, so that no state of the last file is carried over.
  return (
    <div className="grid items-start gap-4 lg:grid-cols-[256px_minmax(0,1fr)]">
      <SiblingFiles
        {...files}
        entries={siblings}
        currentPath={splitPath(path).slice(0, -1).join("/")}
        activeFile={entry.name}
      />
      {entry.type === "file" ? (
        <FileViewer key={path} {...origin} entry={entry} />
      ) : (
        <Notice path={path}>
          {entry.type === "link" ? (
            <LinkNotice key={path} pool={pool} entry={entry} urlOf={(path) => urlOf(currentRef, path)} />
          ) : (
            <p className="text-muted">
              <span className="font-medium text-ink">{entry.name}</span> is a submodule: it stands for the
              commit <code className="font-mono text-xs text-ink wrap-anywhere">{entry.hash}</code> of another
              repository.
            </p>
          )}
        </Notice>
      )}
    </div>
  );
}

function FilesPlaceholder() {
  return (
    <div role="status">
      <span className="sr-only">Loading files…</span>
      <FileRowsSkeleton />
    </div>
  );
}

/**
 * With a path, the box brings people to itself through useArrival, except that going back or
 * forward leaves the scroll position alone. Without one, as for the message in CodePage, it is
 * just a box.
 */
function Notice({
  path,
  children,
}: {
  /** Of what it stands in place of, for those who have gone there by keyboard. */
  path?: string;
  children: ReactNode;
}) {
  const box = useRef<HTMLDivElement>(null);
  useArrival(box, path);
  // The scroll margin is more than looks: useArrival reads it and scrolls only if the top of the
  // box is nearer to the window's top than that. A smaller margin could leave the box behind the
  // header.
  return (
    <div
      ref={box}
      className="flex scroll-mt-80 flex-col items-center gap-3 rounded-lg border bg-surface px-4 py-12 text-center"
    >
      {children}
    </div>
  );
}
