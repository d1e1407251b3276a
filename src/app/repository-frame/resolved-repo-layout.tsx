/*
 * Draws the frame around a repository whose owner is known, and the sub-page inside it.
 * `useRepositoryPage` turns the address and location into one `page` object, and the layout
 * spreads its fields over the header, the banners and the body. The header is drawn from the start
 * with whatever is known so far, while the banners wait for `repo` or for an access error. The
 * body waits for `page.context` and shows a placeholder, a not-found panel or an unavailable page
 * until then. Both redirects are returned only after all hooks of the layout have run.
 */
import { LockKeyhole } from "lucide-react";
import { memo, useEffect, useMemo } from "react";
import { Navigate, useLocation } from "react-router";
import { useRepositoryMembershipMutation } from "@/admin/membership/use-membership-mutation";
import { useCiAvailability } from "@/ci/runs/use-ci-availability";
import { type RepoCoordinate, repoCoordinate } from "@/events/coordinates";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import type { RepoSubPageRoute } from "@/links/repository-sub-page";
import { type RepoMarkdown, RepoMarkdownContext } from "@/markdown/repository-markdown-context";
import { useRelayGroupUrls } from "@/nostr/use-relay-group-urls";
import { JoinRequestsBanner } from "@/repo/attribution/join-requests-banner";
import { EventNotFoundPanel } from "@/repo/event-search/event-not-found-panel";
import type { EventSearch } from "@/repo/event-search/event-search-state";
import { hasConcluded } from "@/repo/event-search/event-search-state";
import { RepoItemsProvider } from "@/repo/items/repo-items-context";
import { PrivateRepoUnavailablePage, ReviewPrivateServices } from "@/repo/private-repository-unavailable";
import {
  BuzzRepoContext,
  ReleaseSummaryContext,
  RepoContext,
  type RepoContextValue,
  RepoRelaysContext,
  RepoStateContext,
  ResolvedRepoContext,
} from "@/repo/repo-context";
import { Alert, AlertDescription, AlertTitle } from "@/ui/controls/alert";
import { RetryControls } from "@/ui/feedback/retry-controls";
import { useAutoRetry } from "@/ui/feedback/use-auto-retry";
import { LazyPart, useLazyPart } from "@/ui/lazy-part";
import { PageHead } from "@/ui/page-head";
import { useIsLate } from "@/ui/use-is-late";
import { AnnouncementRepairBanner } from "./announcement-repair-banner";
import { MaintainerInvitationBanner } from "./invitation-banner";
import { RepoLifecycleBanner } from "./lifecycle-banner";
import { RepoHeader } from "./repo-header";
import { RepoSubPage } from "./sub-page";
import { SubPagePlaceholder } from "./sub-page-placeholder";
import { preloadSubPage } from "./sub-pages";
import { useBegunInLeadCopy } from "./use-begun-in-lead-copy";
import { type RepositoryPage, type RepositoryPageAddress, useRepositoryPage } from "./use-repository-page";

interface ResolvedRepoLayoutProps {
  address: RepositoryPageAddress;
  /**
   * Passed down as `onRetry` to the alert about private access; the layout itself doesn't call it.
   */
  onRetryAccess: () => void;
}

/** Header, banners and page of the repository that an address names; its owner is known. */
export function ResolvedRepoLayout({ address, onRetryAccess }: ResolvedRepoLayoutProps) {
  const location = useLocation();
  const page = useRepositoryPage(address, location);
  const { basePath, pageSuffix, resolution, isPrivate } = page;
  const { resolved, announcements } = resolution;
  // `unread` counts as settled just like `read`, while `told` doesn't. The lifecycle and repair
  // banners are held back until then, and the invitation banner is told of it through `isSettled`.
  const areAnnouncementsSettled = announcements === "read" || announcements === "unread";
  const { subPage } = page.route;
  useEffect(() => preloadSubPage(subPage), [subPage]); // while the repository is being found
  const repo = resolved?.repo;
  const searchOutcome = useSearchOutcome(resolution.repoSearch);
  // Tells the header that the repository is missing. `PageBody` chooses its page by the same two
  // values, but looks at `context` before either of them.
  const isMissing = searchOutcome !== undefined || resolution.privateProbe.status === "unavailable";
  const relayUrls = useRelayGroupUrls(resolved?.repoRelayGroup);
  // A hook can't be called conditionally, so a private repository is kept out of the CI look-up by
  // passing `undefined` in place of `repo`.
  const hasCi = useCiAvailability(isPrivate ? undefined : repo, resolved?.repoRelayGroup);
  const visitor = useActivePubkey();
  // Whatever the reading came to, it counts as settled as soon as it is no longer `loading`.
  const isStateSettled = page.states.stateReading !== "loading";
  // Created once here and given to both the repair banner and the invitation banner, so the two
  // work with the same mutation.
  const membership = useRepositoryMembershipMutation(resolved, page.context?.git);
  // Here `told` is enough and `unread` is not, unlike in `areAnnouncementsSettled`; until then the
  // hook gets `undefined`.
  useBegunInLeadCopy(announcements === "told" || announcements === "read" ? repo : undefined);
  // The redirects must stay below the last hook, because React needs the same hooks in the same
  // order on each render. `replace` keeps the former path out of the history, and passing
  // `location.state` on saves it from being lost with the change of path.
  if (page.betterPath) return <Navigate replace to={page.betterPath} state={location.state} />;
  // Who was just signed out, or switched accounts, is done here.
  if (resolution.privateProbe.status === "closed") return <Navigate replace to="/" />;

  // The pattern tests only the beginning of the name: `issues`, `issue`, `prs`, `pr` and
  // `pr-commit` match, and `releases` or `code` don't. A new sub-page whose name starts with `pr`
  // or `issue` would count as a page of items too.
  return (
    <RepoItemsProvider resolved={resolved} isPageOfItems={/^(issue|pr)/.test(subPage)}>
      <RepoRelaysContext value={relayUrls}>
        <RepoHeader
          pubkey={address.pubkey}
          identifier={address.identifier}
          nip05={address.nip05}
          subPage={subPage}
          basePath={basePath}
          pageSuffix={pageSuffix}
          repo={repo}
          isPrivate={isPrivate}
          hasCi={hasCi}
          hasReleases={page.releaseSummary.hasReleases}
          isMissing={isMissing}
        />
        {repo && areAnnouncementsSettled && (
          <RepoLifecycleBanner repo={repo} basePath={basePath} visitor={visitor} />
        )}
        {repo && areAnnouncementsSettled && (
          <AnnouncementRepairBanner
            repo={repo}
            accountPubkey={visitor}
            basePath={basePath}
            stateSettled={isStateSettled}
            membership={membership}
          />
        )}
        {repo && !isPrivate && <JoinRequestsBanner repo={repo} pageSuffix={pageSuffix} visitor={visitor} />}
        {repo && !isPrivate && visitor !== undefined && (
          <MaintainerInvitationBanner
            repo={repo}
            basePath={basePath}
            accountPubkey={visitor}
            isSettled={areAnnouncementsSettled && isStateSettled}
            membership={membership}
          />
        )}
        <PrivateAccessAlert page={page} onRetryAccess={onRetryAccess} />
        <PageBody
          pubkey={address.pubkey}
          identifier={address.identifier}
          page={page}
          searchOutcome={searchOutcome}
        />
      </RepoRelaysContext>
    </RepoItemsProvider>
  );
}

/** The repository was found, but its private servers can't be read. */
function PrivateAccessAlert({ page, onRetryAccess }: { page: RepositoryPage; onRetryAccess: () => void }) {
  // An access error matters only for a private repository; for others it is dropped here, so
  // neither the retry nor the alert sees it.
  const error = page.isPrivate ? page.privateAccessError : undefined;
  // Called before the early return to keep the order of hooks, so it also runs when nothing has
  // failed, with `failed` as false. The base path as key sets the retries of one repository apart
  // from those of another.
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

/** The search, once it has ended without the repository or takes so long that people should see how it goes. */
function useSearchOutcome(search: EventSearch | undefined): EventSearch | undefined {
  // Stands ahead of the early return because it is a hook, even though its result matters only for
  // a search that is still running.
  const isLate = useIsLate(NOT_FOUND_DELAY_MS);
  // A search that found the repository gives the same `undefined` as no search at all, so callers
  // can take any value as a reason to show the panel.
  if (!search || search.found) return undefined;
  // A concluded search is handed out at once, late or not. One still running needs both the delay
  // and at least one group: with two groups it is held back at first and handed out once `isLate`
  // turns true, but with none it stays `undefined` and the placeholder remains.
  return hasConcluded(search) || (isLate && search.groups.length > 0) ? search : undefined;
}

/**
 * Picks the one thing to show below the banners, and the order of the tests decides. An open
 * repository wins over everything else, so a search outcome can't push it off the screen. Next
 * comes the failed private probe, then the search outcome, and the placeholder is left for when
 * nothing is known yet.
 */
function PageBody({
  pubkey,
  identifier,
  page,
  searchOutcome,
}: {
  pubkey: string;
  identifier: string;
  page: RepositoryPage;
  searchOutcome: EventSearch | undefined;
}) {
  const { route, resolution, context } = page;
  const { privateProbe } = resolution;
  // Kept as the same element while `route` is the same, so React can skip drawing it again when
  // `page` changes during the search.
  const placeholder = useMemo(() => <SubPagePlaceholder route={route} />, [route]);
  // The states and the release summary travel by context and not as props of `OpenRepository`.
  // That component is memoised on `context` and `route`, so a change in the states redraws those
  // who read that context and not the whole page.
  if (context) {
    return (
      <ResolvedRepoContext value={resolution.resolved}>
        <RepoStateContext value={page.states}>
          <ReleaseSummaryContext value={page.releaseSummary}>
            <OpenRepository context={context} route={route} />
          </ReleaseSummaryContext>
        </RepoStateContext>
      </ResolvedRepoContext>
    );
  }
  if (privateProbe.status === "unavailable")
    return <PrivateRepoUnavailablePage reason={privateProbe.error} />;
  // The texts already begun and the other copies are mounted only when the search reports a
  // deletion. Both are lazy parts, so an ordinary miss doesn't ask for their code here.
  if (searchOutcome) {
    return (
      <>
        <PageHead title={`${identifier} not found`} />
        <EventNotFoundPanel
          search={searchOutcome}
          itemLabel="Repository"
          backPath="/"
          backLabel="Back to repositories"
          searchMoreActive
        >
          {searchOutcome.deleted && <BegunIssue subject={repoCoordinate(pubkey, identifier)} />}
        </EventNotFoundPanel>
        {searchOutcome.deleted && <OtherCopies pubkey={pubkey} identifier={identifier} />}
      </>
    );
  }
  return placeholder;
}

/**
 * Made once at module level, so each mount and each render uses the same part; one created inside
 * the component would be new on each render.
 */
const copiesOfDeleted = new LazyPart(async () => (await import("./copies-of-deleted")).CopiesOfDeleted);

function OtherCopies(props: { pubkey: string; identifier: string }) {
  // Falsy until the code has arrived, and then nothing is drawn. The capital letter is needed for
  // JSX to treat the variable as a component.
  const Copies = useLazyPart(copiesOfDeleted);
  return Copies && <Copies {...props} />;
}

const begunTexts = new LazyPart(async () => (await import("@/conversation/drafts/begun-texts")).BegunTexts);

function BegunIssue(props: { subject: RepoCoordinate }) {
  const Texts = useLazyPart(begunTexts);
  return Texts && <Texts {...props} />;
}

interface OpenRepositoryProps {
  context: RepoContextValue;
  route: RepoSubPageRoute;
}

/** Relays go on answering for seconds; of that, the page hears only what it asks for. */
const OpenRepository = memo(function OpenRepository({ context, route }: OpenRepositoryProps) {
  const { basePath, cloneUrls, git, repo, itemRelays } = context;
  const { pool } = git;
  const { isPrivate: privateRepository } = itemRelays;
  // Only these four values lead to a new object, so readers of the Markdown context aren't redrawn
  // when something else in `context` changes. They are compared by identity: a list rebuilt with
  // equal content still gives a new value.
  const markdown = useMemo(
    (): RepoMarkdown => ({ cloneUrls, basePath, pool, privateRepository }),
    [cloneUrls, basePath, pool, privateRepository],
  );
  return (
    <BuzzRepoContext value={repo.isBuzz}>
      <RepoMarkdownContext value={markdown}>
        <RepoContext value={context}>
          <RepoSubPage route={route} />
        </RepoContext>
      </RepoMarkdownContext>
    </BuzzRepoContext>
  );
});
