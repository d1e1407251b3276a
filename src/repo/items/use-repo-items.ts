/*
 * Connects a component to the shared run of a resolved repository: an effect sends the run its
 * coordinates and role history, and the hook returns the latest items the run has told.
 */
import { use$ } from "applesauce-react/hooks";
import { useEffect, useMemo } from "react";
import { repoQueryCoordinates } from "@/events/threads/who-may-change-items";
import type { ResolvedRepository } from "../finding/repository-resolution";
import { type RepoItems, repoItemsRun } from "./repo-items";

const NOTHING_YET: RepoItems = {};

/** The issues, pull requests and patches of a repository, kept current from its relays. */
export function useRepoItems(resolved: ResolvedRepository | undefined): RepoItems {
  const { repo, repoRelayGroup } = resolved ?? {};
  // Memoized because sorting makes a new array, which would otherwise set off the effect at each
  // drawing.
  const coords = useMemo(() => (repo ? repoQueryCoordinates(repo).toSorted() : []), [repo]);
  const run = repo && repoRelayGroup && repoItemsRun(repoRelayGroup, repo.isPrivate);
  const roleHistory = repo?.roleHistory;
  useEffect(() => {
    if (coords.length > 0) run?.input$.next({ coords, roleHistory });
  }, [run, coords, roleHistory]);
  const items = use$(() => run?.items$, [run]);
  return (coords.length > 0 && items) || NOTHING_YET;
}
