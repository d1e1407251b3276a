import { use$ } from "applesauce-react/hooks/use-$";
import { createContext, type ReactNode, useContext, useEffect, useMemo } from "react";
import { from, switchMap } from "rxjs";
import { repoQueryCoordinates } from "@/events/authority/repository-coordinates";
import { pageDrawn } from "@/lib/page-drawn";
import type { ResolvedRepository } from "../finding/repository-resolution";
import { type RepoItems, repoItemsRun } from "./repo-items";

const NOTHING_YET: RepoItems = { issues: "loading", prs: "loading", reading: "loading", askAgain() {} };

const RepoItemsContext = createContext(NOTHING_YET);

interface RepoItemsProviderProps {
  /** Undefined until the repository is found. */
  resolved: ResolvedRepository | undefined;
  /** The open page is one of them, so they are loaded at once; otherwise after the page. */
  isPageOfItems: boolean;
  children: ReactNode;
}

/** Keeps the items of a repository current from its relays. Only what shows them is drawn anew when they change. */
export function RepoItemsProvider({ resolved, isPageOfItems, children }: RepoItemsProviderProps) {
  const { repo, repoRelayGroup } = resolved ?? {};
  const coords = useMemo(() => (repo ? repoQueryCoordinates(repo).toSorted() : []), [repo]);
  const run = repo && repoRelayGroup && repoItemsRun(repoRelayGroup, repo.isPrivate);
  const roleHistory = repo?.roleHistory;
  useEffect(() => {
    if (coords.length > 0) run?.input$.next({ coords, roleHistory });
  }, [run, coords, roleHistory]);
  const items = use$(() => {
    if (!run || isPageOfItems) return run?.items$;
    return from(pageDrawn()).pipe(switchMap(() => run.items$));
  }, [run, isPageOfItems]);
  return <RepoItemsContext value={(coords.length > 0 && items) || NOTHING_YET}>{children}</RepoItemsContext>;
}

/** The issues, pull requests and patches of the repository that is open. */
export function useRepoItems(): RepoItems {
  return useContext(RepoItemsContext);
}
