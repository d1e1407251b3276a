/*
 * Combines what events say about stacks with what git says about landed merge bases. The model
 * yields stacks and checks, the checks become a key for one git read, and the children found to
 * have landed are taken out of the map. Subjects from the known pull requests are applied last.
 */
import { use$ } from "applesauce-react/hooks/use-$";
import { useMemo } from "react";
import { repoQueryCoordinates } from "@/events/authority/repository-coordinates";
import { applyStackSubjects, type PrStackMap } from "@/events/threads/pull-request-stacks";
import { isConcluded } from "@/git/pool/pool-state";
import { useGitReadState } from "@/git/pool/use-git-read";
import { usePoolStatePart } from "@/git/pool/use-repository-git-pool";
import { branchRef } from "@/lib/ref-name";
import { eventStore } from "@/nostr/event-store";
import { knownItems } from "@/nostr/subscriptions/relay-progress";
import { useRepoItems } from "@/repo/items/repo-items-context";
import { useRepoContext } from "@/repo/repo-context";
import { useDefaultBranch } from "@/repo/use-default-branch";
import { prChildrenModel } from "./pr-children-model";
import { findLandedChildren } from "./stack-landing";

/**
 * Which pull requests of the open repository stand on others that haven't landed. Undefined until it was read from git
 * what has: before that, none of them may be merged ahead of the one below.
 */
export function useInferredStacks(): PrStackMap | undefined {
  const { repo, git } = useRepoContext();
  const prs = knownItems(useRepoItems().prs);
  const authoritativeRefs = usePoolStatePart(git, (state) => state.authoritativeRefs);
  const isOver = usePoolStatePart(git, isConcluded);
  const defaultBranch = useDefaultBranch();
  const { defaultBranchName, defaultBranchHead } = defaultBranch;
  // Sorted because the model's key joins the coordinates in order.
  const children = use$(
    () => eventStore.model(prChildrenModel, repoQueryCoordinates(repo).toSorted(), repo.roleHistory),
    [repo],
  );

  // The key of the git read. It contains the branch heads, so a push to a target branch changes it
  // and the check runs again.
  const subject = useMemo(() => {
    if (!children?.checks.length) return undefined;
    const lines = children.checks.map(({ childId, mergeBase, targetBranch }) => {
      const isDefault = targetBranch === undefined || targetBranch === defaultBranchName;
      const head = isDefault ? defaultBranchHead : authoritativeRefs.get(branchRef(targetBranch))?.commitId;
      return [childId, mergeBase, targetBranch, head].join(":");
    });
    // Sorted so that the same checks in another order give the same key.
    return lines.sort().join("|");
  }, [children, defaultBranchName, defaultBranchHead, authoritativeRefs]);
  // Waits for the default branch's head, which the read uses as it is. Once the pool has concluded
  // there is no more waiting, and checks against an unknown head count as not landed.
  const canRead = defaultBranchHead !== undefined || isOver;
  const { state } = useGitReadState(git.pool, canRead ? subject : undefined, {
    place: repo.selectedCoordinate,
    read: (pool, signal) => findLandedChildren(pool, children?.checks ?? [], defaultBranch, signal),
  });
  const landed = state.status === "read" ? state.value : undefined;

  return useMemo(() => {
    if (!children || !prs) return undefined;
    const { stacks, checks } = children;
    // Without a pool or checks no read will ever finish, so the stacks are given as the events
    // tell them instead of staying undefined.
    if (!git.pool || checks.length === 0) return applyStackSubjects(stacks, prs);
    if (!landed) return undefined;
    // Filters a copy, because the map belongs to the model's result.
    return applyStackSubjects(new Map([...stacks].filter(([id]) => !landed.has(id))), prs);
  }, [children, prs, git.pool, landed]);
}
