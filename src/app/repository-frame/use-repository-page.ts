import { use$ } from "applesauce-react/hooks";
import { useEffect, useMemo } from "react";
import type { Location } from "react-router";
import { BehaviorSubject } from "rxjs";
import { relayCurationModeSetting } from "@/device/settings";
import { repoCoordinate } from "@/events/coordinates";
import { type RepositoryGitPool, useRepositoryGitPool } from "@/git/pool/use-repository-git-pool";
import { usePrefetchNip05Identities } from "@/identity/names/use-prefetch-nip05-identities";
import { pathSegments } from "@/links/path-segments";
import { buildRepositoryPath, repositoryPageSuffix } from "@/links/repository-path";
import {
  leadMaintainerRedirectPath,
  parseRepoSubPage,
  type RepoSubPageRoute,
} from "@/links/repository-sub-page";
import { subscribeRepoItems } from "@/nostr/repository-activity";
import type { RepositoryResolution, ResolvedRepository } from "@/repo/finding/repository-resolution";
import { useRepositoryResolver } from "@/repo/finding/use-repository-resolver";
import { useRepositoryStateEvents } from "@/repo/finding/use-repository-state-events";
import { useRepoItems } from "@/repo/items/use-repo-items";
import type { ItemQueryOptions, RepoContextValue } from "@/repo/repo-context";
import { useLatestRelease } from "@/repo/use-latest-release";

/** Which repository an address names, once its owner is known. */
export interface RepositoryAddress {
  readonly pubkey: string;
  readonly repoId: string;
  readonly relayHints: readonly string[];
  readonly nip05Relays: readonly string[];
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
  readonly git: RepositoryGitPool;
  /** The same page in the lead maintainer's copy, where it belongs. */
  readonly leadPath: string | undefined;
  /** What the page gets; undefined until the repository is found. */
  readonly context: RepoContextValue | undefined;
}

const NONE: readonly string[] = [];

/** Everything that the pages of one repository have in common, kept up to date. */
export function useRepositoryPage(address: RepositoryAddress, location: Location): RepositoryPage {
  const { pubkey, repoId, relayHints, nip05Relays, nip05 } = address;
  const resolution = useRepositoryResolver(pubkey, repoId, relayHints, nip05Relays);
  const { resolved, repoSearch, announcementsFreshEose, announcementsSettled, privateProbe } = resolution;
  const repo = resolved?.repo;
  const isPrivate = privateProbe.status === "found" || repo?.isPrivate === true;
  usePrefetchNip05Identities(repo && !isPrivate ? repo.confirmedMembers : NONE);
  useMailboxItems(isPrivate ? undefined : resolved);

  const pageSuffix = repositoryPageSuffix(location.pathname);
  const expectedLeadPath =
    repo &&
    leadMaintainerRedirectPath({
      selectedPubkey: pubkey,
      dTag: repoId,
      relayHints,
      pageSuffix,
      search: location.search,
      hash: location.hash,
      leadResolution: repo.leadResolution,
      announcementsFreshEose: true,
    });
  // Nothing is loaded for a page that is about to be left; without any relay's word it is shown after all.
  const isLeaving = expectedLeadPath !== undefined && (announcementsFreshEose || !announcementsSettled);

  const { issues, prs } = useRepoItems(resolved);
  const { repoState, repoRelayEose, relayStateMap } = useRepositoryStateEvents(resolved);
  const cloneUrls = (!isLeaving && repo?.cloneUrls) || NONE;
  const git = useRepositoryGitPool(cloneUrls, {
    repository: repoCoordinate(pubkey, repoId),
    private: isPrivate,
    stateEvent: repoState ? repoState.event : repoState,
  });

  const basePath = buildRepositoryPath(pubkey, repoId, relayHints, nip05);
  const route = useMemo(() => parseRepoSubPage(pageSuffix), [pageSuffix]);
  const releaseSummary = useLatestRelease(
    isPrivate || isLeaving ? undefined : repo,
    resolved?.repoRelayGroup,
    route.subPage !== "releases",
  );
  const [firstSegment, itemSegment] = pathSegments(pageSuffix);
  const prBasePath = route.prId && firstSegment === "prs" ? `${basePath}/prs/${itemSegment}` : undefined;

  const maintainerPubkeys = repo?.confirmedMaintainers ?? NONE;
  const queryOptions = useMemo(
    (): ItemQueryOptions => ({
      relayHints: isPrivate ? NONE : relayHints,
      useItemAuthorRelays: false,
      maintainerPubkeys,
      privateRepository: isPrivate,
    }),
    [isPrivate, relayHints, maintainerPubkeys],
  );

  const context = useMemo((): RepoContextValue | undefined => {
    if (!resolved || isLeaving) return undefined;
    return {
      ...route,
      pubkey,
      repoId,
      nip05,
      basePath,
      prBasePath,
      resolved,
      repoSearch,
      issues,
      prs,
      queryOptions,
      cloneUrls,
      repoState,
      repoRelayEose,
      relayStateMap,
      announcementsSettled,
      releaseSummary,
    };
  }, [
    route,
    pubkey,
    repoId,
    nip05,
    basePath,
    prBasePath,
    resolved,
    isLeaving,
    repoSearch,
    issues,
    prs,
    queryOptions,
    cloneUrls,
    repoState,
    repoRelayEose,
    relayStateMap,
    announcementsSettled,
    releaseSummary,
  ]);
  const leadPath = announcementsFreshEose ? expectedLeadPath : undefined;
  return { basePath, pageSuffix, route, resolution, isPrivate, git, leadPath, context };
}

/** Items may have been published only where a maintainer reads: those relays are followed as well. */
function useMailboxItems(resolved: ResolvedRepository | undefined): void {
  const isWanted = use$(relayCurationModeSetting) === "outbox";
  const relays = isWanted ? resolved?.extraRelaysForMaintainerMailboxCoverage : undefined;
  const coordinates = resolved?.repo.confirmedMemberCoordinates ?? NONE;
  const following = useMemo(
    () => relays && { relays, coordinates$: new BehaviorSubject<readonly string[]>(NONE) },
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
