import { useEffect, useMemo, useState } from "react";
import { from, lastValueFrom, mergeMap, toArray } from "rxjs";
import type { GitCommit } from "@/git/objects/commit-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { compareCommits, findMergeBaseBetween } from "@/git/pool/history-queries";
import { useEffectiveRefs } from "@/git/pool/use-effective-refs";

/** How a branch stands to the default branch, in commits since they parted. */
export interface BranchDivergence {
  /** Undefined where it could not be told. */
  ahead: number | undefined;
  behind: number | undefined;
  latestCommit: GitCommit | undefined;
  /** No common commit was found. Undefined after a failure. */
  noMergeBase?: boolean;
}

export interface BranchDivergences {
  loading: boolean;
  /** By full name, "refs/heads/main". All of them at once, so that the sorted list moves only once. */
  divergence: ReadonlyMap<string, BranchDivergence>;
}

interface Branch {
  name: string;
  hash: string;
}

type Reader = Pick<GitServerPool, "getState" | "resolveRef" | "getCommitHistory" | "getSingleCommit">;

/** Each branch reads histories of its own: more at once would only queue at the servers. */
const BRANCHES_AT_A_TIME = 6;
const SHARED_WINDOW = 200;
const MOST_COMMITS_APART = 5_000;
const NOT_TOLD: BranchDivergence = { ahead: undefined, behind: undefined, latestCommit: undefined };
const NONE: ReadonlyMap<string, BranchDivergence> = new Map();

async function tipOf(pool: Reader, { name, hash }: Branch): Promise<string> {
  const fullName = `refs/heads/${name}`;
  await pool.resolveRef(fullName);
  return pool.getState().effectiveRefs.get(fullName)?.commitId ?? hash;
}

export async function measureBranch(
  pool: Reader,
  branch: Branch,
  defaultBranch: Branch,
  signal: AbortSignal,
): Promise<BranchDivergence> {
  const [tip, defaultTip] = await Promise.all([tipOf(pool, branch), tipOf(pool, defaultBranch)]);
  if (tip === defaultTip) {
    const latestCommit = await pool.getSingleCommit(tip, signal);
    return { ahead: 0, behind: 0, latestCommit, noMergeBase: false };
  }
  const [base, latestCommit] = await Promise.all([
    findMergeBaseBetween(pool, defaultTip, tip, signal),
    pool.getSingleCommit(tip, signal),
  ]);
  if (base === undefined) return { ...NOT_TOLD, latestCommit, noMergeBase: true };
  const comparison = await compareCommits(pool, defaultTip, tip, signal, undefined, MOST_COMMITS_APART);
  return {
    ahead: comparison?.headOnlyCommits.length,
    behind: comparison?.baseOnlyCommits.length,
    latestCommit,
    noMergeBase: false,
  };
}

async function measureBranches(
  pool: Reader,
  branches: readonly Branch[],
  defaultBranch: Branch,
  signal: AbortSignal,
): Promise<Map<string, BranchDivergence>> {
  // Every branch is held against this history: the first read puts it into the pool's cache.
  await pool.getCommitHistory(await tipOf(pool, defaultBranch), SHARED_WINDOW, signal);
  const measure = async (branch: Branch): Promise<[string, BranchDivergence]> => [
    `refs/heads/${branch.name}`,
    signal.aborted
      ? NOT_TOLD
      : await measureBranch(pool, branch, defaultBranch, signal).catch(() => NOT_TOLD),
  ];
  return new Map(await lastValueFrom(from(branches).pipe(mergeMap(measure, BRANCHES_AT_A_TIME), toArray())));
}

export function useBranchDivergence(
  pool: GitServerPool | undefined,
  branches: readonly Branch[],
  defaultBranch: Branch | undefined,
): BranchDivergences {
  const isReadable = useEffectiveRefs(pool) !== undefined;
  const key = JSON.stringify([
    defaultBranch && [defaultBranch.name, defaultBranch.hash],
    branches
      .filter(({ name }) => name !== defaultBranch?.name)
      .map(({ name, hash }) => [name, hash])
      .sort(([a = ""], [b = ""]) => (a < b ? -1 : 1)),
  ]);
  const [measured, setMeasured] = useState<{ key: string; divergence: BranchDivergences["divergence"] }>();

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key says what is measured; the lists are made anew on every render
  const work = useMemo(() => {
    const others = branches.filter(({ name }) => name !== defaultBranch?.name);
    return pool && defaultBranch && others.length > 0 ? { pool, others, defaultBranch } : undefined;
  }, [pool, key]);

  useEffect(() => {
    if (!work || !isReadable) return;
    const abort = new AbortController();
    measureBranches(work.pool, work.others, work.defaultBranch, abort.signal)
      .catch(() => NONE)
      .then((divergence) => {
        if (!abort.signal.aborted) setMeasured({ key, divergence });
      });
    return () => abort.abort();
  }, [work, isReadable, key]);

  return useMemo(
    () => (work ? { loading: measured?.key !== key, divergence: measured?.divergence ?? NONE } : IDLE),
    [work, measured, key],
  );
}

const IDLE: BranchDivergences = { loading: false, divergence: NONE };
