import { use$ } from "applesauce-react/hooks/use-$";
import { useMemo } from "react";
import { applyStackSubjects, type PrStackMap } from "@/events/threads/pull-request-stacks";
import { repoQueryCoordinates } from "@/events/threads/who-may-change-items";
import { isConcluded } from "@/git/pool/pool-state";
import { useGitReadState } from "@/git/pool/use-git-read";
import { usePoolState } from "@/git/pool/use-repository-git-pool";
import { eventStore } from "@/nostr/event-store";
import { resolveDefaultBranch } from "@/repo/default-branch";
import { useRepoItems } from "@/repo/items/repo-items-context";
import { useRepoContext, useRepoState } from "@/repo/repo-context";
import { prChildrenModel } from "./pr-children-model";
import { findLandedChildren } from "./stack-landing";

/**
 * Which pull requests of the open repository stand on others that haven't landed. Undefined until it was read from git
 * what has: before that, none of them may be merged ahead of the one below.
 */
export function useInferredStacks(): PrStackMap | undefined {
  const { repo, git } = useRepoContext();
  const { repoState } = useRepoState();
  const { prs } = useRepoItems();
  const poolState = usePoolState(git);
  const { authoritativeRefs } = poolState;
  const { defaultBranchName, defaultBranchHead } = resolveDefaultBranch(poolState, repoState);
  const children = use$(
    () => eventStore.model(prChildrenModel, repoQueryCoordinates(repo).toSorted(), repo.roleHistory),
    [repo],
  );

  const subject = useMemo(() => {
    if (!children?.checks.length) return undefined;
    const lines = children.checks.map(({ childId, mergeBase, targetBranch }) => {
      const isDefault = targetBranch === undefined || targetBranch === defaultBranchName;
      const head = isDefault
        ? defaultBranchHead
        : authoritativeRefs.get(`refs/heads/${targetBranch}`)?.commitId;
      return [childId, mergeBase, targetBranch, head].join(":");
    });
    return lines.sort().join("|");
  }, [children, defaultBranchName, defaultBranchHead, authoritativeRefs]);
  const canRead = defaultBranchHead !== undefined || isConcluded(poolState);
  const { state } = useGitReadState(git.pool, canRead ? subject : undefined, {
    place: repo.selectedCoordinate,
    read: (pool, signal) =>
      findLandedChildren(pool, children?.checks ?? [], { defaultBranchName, defaultBranchHead }, signal),
  });
  const landed = state.status === "read" ? state.value : undefined;

  return useMemo(() => {
    if (!children || !prs) return undefined;
    const { stacks, checks } = children;
    if (!git.pool || checks.length === 0) return applyStackSubjects(stacks, prs);
    if (!landed) return undefined;
    return applyStackSubjects(new Map([...stacks].filter(([id]) => !landed.has(id))), prs);
  }, [children, prs, git.pool, landed]);
}
