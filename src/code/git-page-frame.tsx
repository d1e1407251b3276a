import { TriangleAlert } from "lucide-react";
import { type ReactNode, useCallback, useLayoutEffect } from "react";
import { useNavigate, useSearchParams } from "react-router";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { type ExplorerSource, type GitPoolState, isBeyondSigned } from "@/git/pool/pool-state";
import { usePoolState } from "@/git/pool/use-repository-git-pool";
import { useProfile } from "@/identity/people/use-profile";
import { isNonHttpCloneUrl } from "@/links/clone-url-text";
import { useRepoContext, useRepoState } from "@/repo/repo-context";
import { PageHead } from "@/ui/page-head";
import { requestedSource, sourceQuery } from "./explorer-source";
import { BrowserAccessNotice } from "./servers/browser-access-notice";

/** What all git pages of a repository know and can do. */
export interface GitPage {
  readonly pool: GitServerPool | undefined;
  readonly poolState: GitPoolState;
  readonly selectedSource: ExplorerSource;
  /** Servers have commits of the default branch that are not announced yet. */
  readonly stateBehindGit: boolean;
  /** Shows the same page from another source. */
  readonly onSourceChange: (source: ExplorerSource) => void;
  /** Opens another git page: from the same source, unless one is given. */
  readonly openPage: (path: string, source?: ExplorerSource) => void;
}

/**
 * Keeps the chosen source of a page: the address names it, and where links leave it out, the pool of the repository's
 * servers still holds the last choice.
 */
export function useGitPage(): GitPage {
  const { cloneUrls, git } = useRepoContext();
  const { pool } = git;
  const poolState = usePoolState(git);
  const navigate = useNavigate();
  const [query, setQuery] = useSearchParams();

  const requested = requestedSource(query.get("source"), cloneUrls);
  // Before the page reads from the pool, which would otherwise begin with another source.
  useLayoutEffect(() => {
    if (requested) pool?.setViewSource(requested);
  }, [pool, requested]);
  const selectedSource = requested ?? poolState.viewSource;

  const onSourceChange = useCallback(
    (source: ExplorerSource) => {
      pool?.setViewSource(source);
      setQuery((before) => withSource(before, source));
    },
    [pool, setQuery],
  );
  const openPage = useCallback(
    (path: string, source?: ExplorerSource) => {
      if (source === undefined) return navigate(path + sourceQuery(selectedSource));
      pool?.setViewSource(source);
      const search = withSource(query, source).toString();
      navigate(search ? `${path}?${search}` : path);
    },
    [pool, navigate, query, selectedSource],
  );

  const { pulling, authoritativeHead } = poolState;
  return {
    pool,
    poolState,
    selectedSource,
    stateBehindGit: !pulling && isBeyondSigned(authoritativeHead),
    onSourceChange,
    openPage,
  };
}

/** Whether the signed state or the servers' refs are still being read. */
export function useIsChecking({ poolState }: GitPage): boolean {
  const { cloneUrls } = useRepoContext();
  const { stateReading } = useRepoState();
  return cloneUrls.length > 0 && (stateReading === "loading" || poolState.pulling);
}

function withSource(query: URLSearchParams, source: ExplorerSource): URLSearchParams {
  const changed = new URLSearchParams(query);
  if (source === "default") changed.delete("source");
  else changed.set("source", source);
  return changed;
}

/** The head and the frame of a git page. When a browser can't read any of the repository's servers, it says so instead. */
export function GitPageFrame({
  title,
  description,
  context,
  aside,
  children,
}: {
  title: string;
  description: string;
  /** What the page shows, for a sentence: "commit history". */
  context?: string;
  /** Stands beside the page, and below it on narrow screens. */
  aside?: ReactNode;
  children: ReactNode;
}) {
  const { cloneUrls, git, pubkey, identifier, repo } = useRepoContext();
  const picture = useProfile(pubkey)?.picture;
  const isBlocked = cloneUrls.every(isNonHttpCloneUrl);
  return (
    <div className="mx-auto w-full max-w-[1280px] px-4 py-4">
      <PageHead title={title} description={description} image={picture} imageText={repo.name} />
      <div className={aside ? "grid gap-6 lg:grid-cols-[minmax(0,1fr)_320px]" : undefined}>
        <div className="flex min-w-0 flex-col gap-4">
          {cloneUrls.length === 0 ? (
            <NoCloneUrls />
          ) : isBlocked ? (
            <BrowserAccessNotice
              cloneUrls={cloneUrls}
              context={context}
              pubkey={pubkey}
              identifier={identifier}
            />
          ) : (
            // Above the page stands why a private repository can't be read, with what can be done.
            git.privateAccessError === undefined && children
          )}
        </div>
        {aside}
      </div>
    </div>
  );
}

function NoCloneUrls() {
  return (
    <div className="flex flex-col items-center gap-3 rounded-lg border border-dashed px-4 py-12 text-center text-muted">
      <TriangleAlert className="size-6" aria-hidden />
      <p>This repository has no clone URLs configured.</p>
    </div>
  );
}
