import { TriangleAlert } from "lucide-react";
import { type ReactNode, useCallback, useMemo } from "react";
import { Link } from "react-router";
import type { GitCommit } from "@/git/objects/commit-objects";
import { commitTimestamp } from "@/git/objects/commit-text";
import { useReadRecovery } from "@/git/pool/use-read-recovery";
import { treeUrl } from "@/links/code-path";
import { useRepoContext } from "@/repo/repo-context";
import { buttonVariants } from "@/ui/controls/button";
import { RetryControls } from "@/ui/feedback/retry-controls";
import type { RecoveryState } from "@/ui/feedback/use-auto-retry";
import { effectiveSource } from "../explorer-source";
import { type GitPage, GitPageFrame, useGitPage } from "../git-page-frame";
import { fullRefName } from "../refs/ref-list";
import { placeLabel, type ShownPlace } from "../refs/use-shown-refs";
import { CodeUnavailablePanel } from "../servers/code-unavailable-panel";
import { chooseReadme } from "./choose-readme";
import { RepoCodeSidebar } from "./code-sidebar";
import { CodeToolbar } from "./code-toolbar";
import type { CodeViewState } from "./code-view-state";
import { FileTreeRows } from "./file-tree-rows";
import { FileViewer } from "./file-viewer";
import { ReadmeCard } from "./readme-card";
import { StateWarnings } from "./state-warnings";
import { useCodeView } from "./use-code-view";
import { useFullTreeListing } from "./use-full-tree-listing";

/** The files of a repository: a directory or a file, at any branch, tag or commit. */
export function CodePage() {
  const { repoId, resolved, treeRefAndPath } = useRepoContext();
  const { repo } = resolved;
  const page = useGitPage();
  const { pool, poolState, selectedSource } = page;
  const { shown, reload, ...view } = useCodeView(pool, poolState, treeRefAndPath);
  const { error, errorDetail, contentUnavailable } = view;
  const { place } = shown;
  const path = place?.path ?? "";
  const fullFileTree = useFullTreeListing(pool, place?.commitId);
  const pathSegments = useMemo(() => path.split("/").filter(Boolean), [path]);

  const recovery = useReadRecovery(pool, {
    subject: `${selectedSource} ${treeRefAndPath}`,
    failed: error !== undefined || contentUnavailable,
    busy: view.loading || poolState.loading || poolState.pulling,
    context: retryContext(view),
    reload,
  });

  // Until it is known where the ref ends and the path begins, more than one segment is taken for a path.
  const isRoot = place ? path === "" : !treeRefAndPath?.includes("/");
  const name = repo.name || repoId;
  const subject = path ? `${name}/${path}` : name;
  return (
    <GitPageFrame
      title={place ? `${subject} at ${placeLabel(place)}` : name}
      description={repo.description || `Browse the source code of ${name}`}
      aside={isRoot ? <RepoCodeSidebar repo={repo} /> : undefined}
    >
      <CodeToolbar
        page={page}
        shown={shown}
        view={view}
        pathSegments={pathSegments}
        fullFileTree={fullFileTree}
      />
      {selectedSource !== "nostr" && (
        <ShownStateWarnings page={page} place={place} headCommit={view.headCommit} />
      )}
      {error === undefined ? (
        <CodeViewContent
          page={page}
          place={place}
          view={view}
          pathSegments={pathSegments}
          recovery={recovery}
        />
      ) : errorDetail ? (
        <CodeUnavailablePanel
          detail={errorDetail}
          urls={poolState.urls}
          cloneUrls={repo.cloneUrls}
          graspCloneUrls={repo.graspCloneUrls}
          recovery={recovery}
        />
      ) : (
        <Notice>
          <TriangleAlert className="size-6 text-muted" aria-hidden />
          <p role="alert">{error}</p>
          <RetryControls recovery={recovery} />
        </Notice>
      )}
    </GitPageFrame>
  );
}

/** Why a later attempt may succeed by itself; an address that names no ref has to be mended first. */
function retryContext({ errorDetail, contentUnavailable }: CodeViewState) {
  if (contentUnavailable) return "connection";
  if (!errorDetail) return undefined;
  return errorDetail.kind === "fetch-failed" || errorDetail.kind === "no-servers"
    ? "connection"
    : "availability";
}

function ShownStateWarnings({
  page: { poolState },
  place,
  headCommit,
}: {
  page: GitPage;
  place: ShownPlace | undefined;
  headCommit: GitCommit | undefined;
}) {
  const { repoState, repoRelayEose } = useRepoContext();
  const currentRef = place?.ref && fullRefName(place.ref);
  return (
    <StateWarnings
      warning={poolState.warning}
      pulling={poolState.pulling}
      currentRef={currentRef}
      urls={poolState.urls}
      stateRefs={repoRelayEose ? repoState?.refs : undefined}
      displayedCommit={place?.commitId}
      displayedTime={commitTimestamp(headCommit)}
      effectiveSource={effectiveSource(poolState, currentRef)}
    />
  );
}

function CodeViewContent({
  page: { pool },
  place,
  view,
  pathSegments,
  recovery,
}: {
  page: GitPage;
  place: ShownPlace | undefined;
  view: CodeViewState;
  pathSegments: readonly string[];
  recovery: RecoveryState;
}) {
  const { basePath, cloneUrls } = useRepoContext();
  const { loading, fileTree } = view;
  const { linkName: currentRef = "", path = "", commitId: commitHash } = place ?? {};
  const urlOf = useCallback((ref: string, path?: string) => treeUrl(basePath, ref, path), [basePath]);

  if (!view.pathExists) {
    return (
      <Notice>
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

  if (view.isDirectory || loading) {
    const readme = fileTree && chooseReadme(fileTree);
    return (
      <>
        <FileTreeRows
          loading={loading}
          entries={fileTree}
          currentPath={path}
          currentRef={currentRef}
          treeUrl={urlOf}
          pool={pool}
        />
        {readme && commitHash && pool && (
          <ReadmeCard
            pool={pool}
            entry={readme}
            commitHash={commitHash}
            gitRef={currentRef}
            cloneUrls={cloneUrls}
          />
        )}
      </>
    );
  }

  const filename = pathSegments.at(-1) ?? "";
  return (
    <div className="grid items-start gap-4 lg:grid-cols-[256px_minmax(0,1fr)]">
      {view.parentFileTree && (
        <FileTreeRows
          loading={false}
          entries={view.parentFileTree}
          currentPath={pathSegments.slice(0, -1).join("/")}
          currentRef={currentRef}
          treeUrl={urlOf}
          activeFile={filename}
          pool={pool}
          className="max-h-56 overflow-y-auto lg:sticky lg:top-18 lg:max-h-[calc(100dvh-17rem)]"
        />
      )}
      <FileViewer
        key={path}
        filename={filename}
        filePath={path}
        content={view.fileContent}
        fileBytes={view.fileBytes}
        cloneUrls={cloneUrls}
        commitHash={commitHash}
        gitRef={currentRef}
        recovery={view.contentUnavailable ? recovery : undefined}
      />
    </div>
  );
}

function Notice({ children }: { children: ReactNode }) {
  return (
    <div className="flex flex-col items-center gap-3 rounded-lg border bg-surface px-4 py-12 text-center">
      {children}
    </div>
  );
}
