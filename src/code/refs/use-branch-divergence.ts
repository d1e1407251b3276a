import { useEffect, useMemo } from "react";
import { type BranchDivergence, BranchDivergences } from "@/git/pool/branch-divergences";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import {
  type ComparedCommit,
  comparedCommit,
  compareHistories,
  sharedCommit,
} from "@/git/pool/history-queries";
import { type GitRead, useGitReadState } from "@/git/pool/use-git-read";
import { useLastKnown } from "@/ui/use-last-known";
import type { RefListItem } from "./ref-list";

interface BranchDivergenceList {
  /** By commit. */
  known: ReadonlyMap<string, BranchDivergence> | undefined;
  /** More may come. Branches that are still missing then have to be measured by themselves. */
  isReading: boolean;
}

/** How all branches stand to the default branch, as far as servers tell that at once. */
export function useBranchDivergences(
  pool: GitServerPool | undefined,
  defaultBranch: RefListItem | undefined,
  branches: readonly RefListItem[],
  attempt: number,
): BranchDivergenceList {
  const divergences = useMemo(() => pool && new BranchDivergences(pool), [pool]);
  const base = defaultBranch?.isPending ? undefined : defaultBranch?.hash;
  const tips = useMemo(
    () => branches.flatMap(({ hash, isPending }) => (isPending ? [] : hash)).sort(),
    [branches],
  );
  const key = useMemo(() => base && [attempt, base, ...tips].join(" "), [attempt, base, tips]);
  const { state } = useGitReadState(pool, key, {
    read: async (_, signal) => (base ? divergences?.measure(base, tips, signal) : undefined),
  });
  const isReading = state.status === "reading";
  return {
    known: useLastKnown(state.status === "read" ? state.value : undefined, isReading, [pool]),
    isReading,
  };
}

/** The commit of the default branch, whose history is read once for all branches that are held against it. */
export function useDefaultBranchHistory(
  pool: GitServerPool | undefined,
  defaultBranch: RefListItem | undefined,
): ComparedCommit | undefined {
  const tip = defaultBranch?.hash;
  return useMemo(() => (pool && tip ? sharedCommit(comparedCommit(pool, tip)) : undefined), [pool, tip]);
}

export async function measureBranch(
  base: ComparedCommit,
  head: ComparedCommit,
  signal: AbortSignal,
): Promise<BranchDivergence | undefined> {
  if (base.id === head.id) return { kind: "apart", ahead: 0, behind: 0 };
  const found = await compareHistories(base, head, { signal });
  if (found === "unrelated") return { kind: found };
  if (found === "too-far" || found === "missing") return { kind: "unknown" };
  if (typeof found === "string") return undefined;
  return { kind: "apart", ahead: found.headOnlyCommits.length, behind: found.baseOnlyCommits.length };
}

/**
 * Measures a branch by itself once its row is in view, and again with another attempt when that failed. Undefined until it
 * begins.
 */
export function useBranchDivergence(
  pool: GitServerPool | undefined,
  base: ComparedCommit | undefined,
  { hash, isDefault, isPending }: RefListItem,
  isNear: boolean,
  attempt: number,
): GitRead<BranchDivergence> | undefined {
  const key = base && isNear && !isDefault && !isPending ? `${base.id}...${hash}` : undefined;
  const { state, reload } = useGitReadState<BranchDivergence>(pool, key, {
    read: async (pool, signal) => base && measureBranch(base, comparedCommit(pool, hash, signal), signal),
  });
  const hasFailed = state.status === "failed";
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another attempt reads again
  useEffect(() => {
    if (hasFailed) reload();
  }, [attempt]);
  return key === undefined ? undefined : state;
}
