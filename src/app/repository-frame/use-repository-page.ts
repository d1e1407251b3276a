import { use$ } from "applesauce-react/hooks/use-$";
import { useEffect, useMemo } from "react";
import type { Location } from "react-router";
import { BehaviorSubject } from "rxjs";
import { keepHistoryEntryPrivate } from "@/device/private-history-entry";
import { relayCurationModeSetting } from "@/device/settings";
import { repoQueryCoordinates } from "@/events/authority/repository-coordinates";
import type { RepoCoordinate } from "@/events/coordinates";
import { repoCoordinate } from "@/events/coordinates";
import { useRepositoryGitPool } from "@/git/pool/use-repository-git-pool";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import { usePrefetchNip05Identities } from "@/identity/names/use-prefetch-nip05-identities";
import { pathSegments } from "@/links/path-segments";
import { buildRepositoryPath, repositoryPageSuffix } from "@/links/repository-path";
import { parseRepoSubPage, type RepoSubPageRoute } from "@/links/repository-sub-page";
import { subscribeRepoItems } from "@/nostr/repository-activity";
import type { RepositoryResolution, ResolvedRepository } from "@/repo/finding/repository-resolution";
import type { RepositoryAddress } from "@/repo/finding/repository-resolver";
import type { RepositoryStateAnswer } from "@/repo/finding/repository-states";
import { useRepositoryResolver } from "@/repo/finding/use-repository-resolver";
import { useRepositoryStateEvents } from "@/repo/finding/use-repository-state-events";
import type { ReleaseSummary, RepoContextValue } from "@/repo/repo-context";
import { useLatestRelease } from "@/repo/use-latest-release";
import { useLastKnown } from "@/ui/use-last-known";
import { leadMaintainerRedirectPath } from "./lead-maintainer-page";

/** What the address of a page says of its repository, once the owner is known. */
export interface RepositoryPageAddress extends RepositoryAddress {
  /** The owner's name in the address, if it has one there. */
  readonly nip05?: string;
}

export interface RepositoryPage {
  readonly basePath: string;
  /** The part of the address after the repository: empty, or beginning with a slash. */
  readonly pageSuffix: string;
  readonly route: RepoSubPageRoute;
  readonly resolution: RepositoryResolution;
  readonly isPrivate: boolean;
  /** Why the servers of a private repository can't be read. */
  readonly privateAccessError: string | undefined;
  /** The address that the page should have, when it has another: in the lead maintainer's copy, or with its private service. */
  readonly betterPath: string | undefined;
  /** What the page gets; undefined until the repository is found. */
  readonly context: RepoContextValue | undefined;
  readonly states: RepositoryStateAnswer;
  readonly releaseSummary: ReleaseSummary;
}

const NONE: readonly never[] = [];

/** Everything that the pages of one repository have in common, kept up to date. */
export function useRepositoryPage(address: RepositoryPageAddress, location: Location): RepositoryPage {
  const { pubkey, identifier, relayHints, nip05 } = address;
  const resolution = useRepositoryResolver(address);
  const { resolved, announcements, privateProbe } = resolution;
  const repo = resolved?.repo;
  const isPrivate = privateProbe.status === "found" || repo?.isPrivate === true;
  usePrefetchNip05Identities(repo && !isPrivate ? repo.confirmedMembers : NONE);
  useMailboxItems(isPrivate ? undefined : resolved);
  const reader = useActivePubkey();
  useEffect(
    () => (isPrivate && reader !== undefined ? keepHistoryEntryPrivate(location.key, reader) : undefined),
    [isPrivate, reader, location.key],
  );

  const pageSuffix = repositoryPageSuffix(location.pathname);
  const services =
    (relayHints.length === 0 && privateProbe.status === "found" && privateProbe.relayUrls) || NONE;
  const { search, hash } = location;
  const expectedPath =
    (repo &&
      leadMaintainerRedirectPath({
        selectedPubkey: pubkey,
        identifier,
        relayHints: [...relayHints, ...services],
        pageSuffix,
        search,
        hash,
        leadResolution: repo.leadResolution,
      })) ??
    (services.length > 0
      ? buildRepositoryPath(pubkey, identifier, services, nip05) + pageSuffix + search + hash
      : undefined);
  // Nothing is loaded for a page that is about to be left; without any relay's word it is shown after all.
  const isLeaving = expectedPath !== undefined && announcements !== "unread";

  const states = useRepositoryStateEvents(resolved);
  const cloneUrls = (!isLeaving && repo?.cloneUrls) || NONE;
  const git = useRepositoryGitPool(cloneUrls, {
    repository: repoCoordinate(pubkey, identifier),
    private: isPrivate,
    stateEvent: states.repoState ? states.repoState.event : states.repoState,
  });

  const basePath = buildRepositoryPath(pubkey, identifier, relayHints, nip05);
  const route = useMemo(() => parseRepoSubPage(pageSuffix), [pageSuffix]);
  const releaseSummary = useLatestRelease(
    isPrivate || isLeaving ? undefined : repo,
    resolved?.repoRelayGroup,
    route.subPage !== "releases",
  );
  const prBasePath =
    "prId" in route && route.prId ? `${basePath}/prs/${pathSegments(pageSuffix)[1]}` : undefined;

  const { repoRelayGroup, extraRelaysForMaintainerMailboxCoverage } = resolved ?? {};
  const itemRelays = useMemo(
    () =>
      repoRelayGroup &&
      extraRelaysForMaintainerMailboxCoverage && {
        repoRelayGroup,
        extraRelaysForMaintainerMailboxCoverage,
        isPrivate,
      },
    [repoRelayGroup, extraRelaysForMaintainerMailboxCoverage, isPrivate],
  );

  const isOpeningServers = !git.pool && git.pendingState.loading;
  const opened = useMemo((): RepoContextValue | undefined => {
    if (!repo || !itemRelays || isLeaving || isOpeningServers) return undefined;
    const address = { pubkey, identifier, nip05, basePath, prBasePath };
    return { ...address, repo, itemRelays, cloneUrls, git };
  }, [
    pubkey,
    identifier,
    nip05,
    basePath,
    prBasePath,
    repo,
    isLeaving,
    isOpeningServers,
    itemRelays,
    cloneUrls,
    git,
  ]);
  // The servers of a private repository are known later: whoever is writing on its page by then stays there.
  const isAwaited = isOpeningServers && !isLeaving && repo !== undefined;
  const context = useLastKnown(opened, isAwaited, [pubkey, identifier, reader]);
  const betterPath = announcements === "told" || announcements === "read" ? expectedPath : undefined;
  const { privateAccessError } = git;
  const shared = { context, states, releaseSummary };
  return { basePath, pageSuffix, route, resolution, isPrivate, privateAccessError, betterPath, ...shared };
}

/** Items may have been published only where a maintainer reads: those relays are followed as well. */
function useMailboxItems(resolved: ResolvedRepository | undefined): void {
  const isWanted = use$(relayCurationModeSetting) === "outbox";
  const relays = isWanted ? resolved?.extraRelaysForMaintainerMailboxCoverage : undefined;
  const repo = resolved?.repo;
  const coordinates = useMemo(() => (repo ? repoQueryCoordinates(repo) : NONE), [repo]);
  const following = useMemo(
    () => relays && { relays, coordinates$: new BehaviorSubject<readonly RepoCoordinate[]>(NONE) },
    [relays],
  );
  useEffect(() => {
    if (following && coordinates.length > 0) following.coordinates$.next(coordinates);
  }, [following, coordinates]);
  useEffect(() => {
    if (!following) return;
    const items = subscribeRepoItems(following.coordinates$, following.relays).subscribe({
      error: () => {}, // the repository's own relays are what counts
    });
    return () => items.unsubscribe();
  }, [following]);
}
