/*
 * Compares the latest repository state with the refs that the git servers report and with earlier
 * states, to find refs that the next state has to carry along. Without a state, or when it can't
 * lack branches, the shared empty list is returned, which stays the same object between renders.
 */
import { useMemo } from "react";
import { findRefsToKeep, mayLackBranches, servedCopies } from "@/events/repository/standing-branches";
import type { PlacedRef } from "@/events/repository/state-event";
import { usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { findEarlierStates } from "@/git/push/earlier-states";
import { useRepoContext, useRepoState } from "./repo-context";

const NONE: readonly PlacedRef[] = [];

/** What the next state will name that the latest one doesn't: somebody gone had pushed it. */
export function useRefsToKeep(): readonly PlacedRef[] {
  const { repo, git } = useRepoContext();
  const { repoState } = useRepoState();
  const servers = usePoolStatePart(git, ({ urls }) => urls);
  return useMemo(() => {
    if (!repoState || !mayLackBranches(repo, repoState.event)) return NONE;
    const copies = servedCopies(repo, (cloneUrl) => servers.get(cloneUrl)?.infoRefs?.refs);
    // An entry with ifBuiltOn depends on a condition, so it isn't certain to be named and is left
    // out.
    return findRefsToKeep(repoState.event, copies, findEarlierStates(repo)).filter(
      ({ ifBuiltOn }) => ifBuiltOn === undefined,
    );
  }, [repo, repoState, servers]);
}
