import { LockKeyhole } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
import { Navigate, useLocation } from "react-router";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { repositoryPageSuffix } from "@/links/repository-path";
import { leadMaintainerRedirectPath } from "@/links/repository-sub-page";
import { type RepoMarkdown, RepoMarkdownContext } from "@/markdown/repository-markdown-context";
import { useRelayGroupUrls } from "@/nostr/use-relay-group-urls";
import { JoinRequestsBanner } from "@/repo/attribution/join-requests-banner";
import { EventNotFoundPanel } from "@/repo/event-search/event-not-found-panel";
import type { EventSearch } from "@/repo/event-search/event-search-state";
import { BuzzRepoContext, RepoContext, RepoRelaysContext } from "@/repo/repo-context";
import { Alert, AlertDescription, AlertTitle } from "@/ui/controls/alert";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useAutoRetry } from "@/ui/feedback/use-auto-retry";
import { RepoLifecycleBanner } from "./lifecycle-banner";
import { RepoHeader } from "./repo-header";
import { PrivateRepoUnavailablePage, ReviewPrivateServices } from "./status-pages";
import { RepoSubPage } from "./sub-page";
import { SubPagePlaceholder } from "./sub-page-placeholder";
import { type RepositoryAddress, type RepositoryPage, useRepositoryPage } from "./use-repository-page";

interface ResolvedRepoLayoutProps {
  address: RepositoryAddress;
  onRetryAccess: () => void;
}

/** Header, banners and page of the repository that an address names; its owner is known. */
export function ResolvedRepoLayout({ address, onRetryAccess }: ResolvedRepoLayoutProps) {
  const { pathname, search, hash, state } = useLocation();
  const pageSuffix = repositoryPageSuffix(pathname);
  const page = useRepositoryPage(address, pageSuffix);
  const { basePath, resolution, isPrivate, context } = page;
  const { resolved, announcementsFreshEose, announcementsSettled } = resolution;
  const repo = resolved?.repo;
  const relayUrls = useRelayGroupUrls(resolved?.repoRelayGroup);
  const visitor = useActivePubkey();
  const isMaintainer =
    !isPrivate && visitor !== undefined && repo?.confirmedMaintainers.includes(visitor) === true;

  const leadPath =
    repo &&
    leadMaintainerRedirectPath({
      selectedPubkey: address.pubkey,
      dTag: address.repoId,
      relayHints: address.relayHints,
      pageSuffix,
      search,
      hash,
      leadResolution: repo.leadResolution,
      announcementsFreshEose,
    });
  if (leadPath) return <Navigate replace to={leadPath} state={state} />;

  return (
    <RepoRelaysContext value={relayUrls}>
      <RepoHeader
        pubkey={address.pubkey}
        nip05={address.nip05}
        basePath={basePath}
        pageSuffix={pageSuffix}
        repo={repo}
        isPrivate={isPrivate}
        isMaintainer={isMaintainer}
        hasCi={false}
        hasReleases={context?.releaseSummary.hasReleases ?? false}
        openIssues={undefined}
        openPrs={undefined}
      />
      {repo && announcementsSettled && <RepoLifecycleBanner repo={repo} />}
      {repo && !isPrivate && <JoinRequestsBanner repo={repo} pageSuffix={pageSuffix} />}
      <PrivateAccessAlert page={page} onRetryAccess={onRetryAccess} />
      <PageBody page={page} />
    </RepoRelaysContext>
  );
}

/** The repository was found, but its private servers can't be read. */
function PrivateAccessAlert({ page, onRetryAccess }: { page: RepositoryPage; onRetryAccess: () => void }) {
  const error = page.isPrivate ? page.git.privateAccessError : undefined;
  const recovery = useAutoRetry({
    resourceKey: page.basePath,
    failed: error !== undefined,
    busy: false,
    onRetry: onRetryAccess,
  });
  if (error === undefined) return null;
  return (
    <div className="mx-auto max-w-[1280px] px-4 pt-4">
      <Alert variant="destructive">
        <LockKeyhole aria-hidden />
        <AlertTitle>Private Git access failed</AlertTitle>
        <AlertDescription>
          <p>{error}</p>
          <div className="mt-2 flex flex-wrap items-center gap-2">
            <RetryControls recovery={recovery} />
            <ReviewPrivateServices />
          </div>
        </AlertDescription>
      </Alert>
    </div>
  );
}

const NOT_FOUND_DELAY_MS = 1500;

/** A search says for sure how it ended, or takes so long that people should see how it goes. */
function useShowsSearch(search: EventSearch | undefined): boolean {
  const [isLate, setIsLate] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsLate(true), NOT_FOUND_DELAY_MS);
    return () => clearTimeout(timer);
  }, []);
  if (!search || search.found) return false;
  const { concludedNotFound, deleted, vanished, relayStatuses } = search;
  return concludedNotFound || deleted || vanished || (isLate && relayStatuses.size > 0);
}

function PageBody({ page }: { page: RepositoryPage }) {
  const { basePath, route, resolution, isPrivate, git, context } = page;
  const { privateProbe, repoSearch } = resolution;
  const showsSearch = useShowsSearch(repoSearch);
  const { pool } = git;
  const cloneUrls = context?.cloneUrls;
  const markdown = useMemo(
    (): RepoMarkdown => ({ cloneUrls: cloneUrls ?? [], basePath, pool, privateRepository: isPrivate }),
    [cloneUrls, basePath, pool, isPrivate],
  );
  // The state of the git servers changes often; the page itself listens to what it needs of it.
  const subPage = useMemo(() => <RepoSubPage route={route} />, [route]);
  if (context) {
    return (
      <BuzzRepoContext value={context.resolved.repo.isBuzz}>
        <RepoMarkdownContext value={markdown}>
          <RepoContext value={context}>{subPage}</RepoContext>
        </RepoMarkdownContext>
      </BuzzRepoContext>
    );
  }
  if (privateProbe.status === "unavailable")
    return <PrivateRepoUnavailablePage reason={privateProbe.error} />;
  if (repoSearch && showsSearch) {
    return (
      <EventNotFoundPanel
        search={repoSearch}
        itemLabel="Repository"
        backPath="/"
        backLabel="Back to repositories"
        searchMoreActive
      />
    );
  }
  return <SubPagePlaceholder subPage={route.subPage} />;
}
