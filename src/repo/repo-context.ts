import { createContext, useContext } from "react";
import type { RepositoryView } from "@/events/authority/repository-view";
import type { SoftwareApplication, SoftwareRelease } from "@/events/software/software-records";
import type { RepositoryGitPool } from "@/git/pool/use-repository-git-pool";
import type { ResolvedRepository } from "./finding/repository-resolution";
import type { RepositoryStateAnswer } from "./finding/repository-states";
import type { ItemRelays } from "./items/thread-relays";

/** What the tab bar and the code page tell of a repository's software. */
export interface ReleaseSummary {
  readonly hasReleases: boolean;
  readonly latestRelease?: SoftwareRelease | undefined;
  readonly latestApplication?: SoftwareApplication | undefined;
}

/** The repository of the current page, as all its sub-pages see it. It changes with its announcements only. */
export interface RepoContextValue {
  /** The owner that the page's address names. */
  readonly pubkey: string;
  readonly identifier: string;
  readonly repo: RepositoryView;
  readonly itemRelays: ItemRelays;
  /** The owner's name in the page's address, if it has one there. */
  readonly nip05?: string | undefined;
  readonly cloneUrls: readonly string[];
  readonly git: RepositoryGitPool;
  /** The page of the pull request that is open, whichever of its tabs is shown. */
  readonly prBasePath?: string | undefined;
  readonly basePath: string;
}

export const RepoContext = createContext<RepoContextValue | undefined>(undefined);

/** For the pages of a repository. */
export function useRepoContext(): RepoContextValue {
  const repository = useContext(RepoContext);
  if (!repository) throw new Error("useRepoContext must be used within RepoLayout");
  return repository;
}

/** For what also appears outside repositories. */
export function useOptionalRepoContext(): RepoContextValue | undefined {
  return useContext(RepoContext);
}

// What changes while relays answer has contexts of its own, so that only what shows it is drawn anew.

export const RepoStateContext = createContext<RepositoryStateAnswer>({
  stateReading: "loading",
  relayStateMap: new Map(),
});

/** The signed state of the repository's branches and tags. */
export function useRepoState(): RepositoryStateAnswer {
  return useContext(RepoStateContext);
}

export const ResolvedRepoContext = createContext<ResolvedRepository | undefined>(undefined);

/** How far the repository's relays are read: what rewrites its announcements or states has to know. */
export function useResolvedRepo(): ResolvedRepository | undefined {
  return useContext(ResolvedRepoContext);
}

export const ReleaseSummaryContext = createContext<ReleaseSummary>({ hasReleases: false });

export function useReleaseSummary(): ReleaseSummary {
  return useContext(ReleaseSummaryContext);
}

export const RepoRelaysContext = createContext<readonly string[]>([]);

/** The relays of the repository that the screen belongs to, if any. */
export function useRepoRelays(): readonly string[] {
  return useContext(RepoRelaysContext);
}

export const BuzzRepoContext = createContext(false);

/** Whether the repository is served by the Buzz service, where discussions can only be read. */
export function useIsBuzzRepo(): boolean {
  return useContext(BuzzRepoContext);
}
