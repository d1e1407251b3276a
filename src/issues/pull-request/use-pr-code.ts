import { useMemo } from "react";
import type { CommitRange } from "@/diff/commit-diff";
import type { PatchEvent } from "@/events/items/patch-event";
import type { GitRead } from "@/git/pool/use-git-read";
import { hasGitServers, type RepositoryGitPool } from "@/git/pool/use-repository-git-pool";
import { usePatchChangedFiles } from "@/patches/commits/use-patch-changed-files";
import type { MergeAttempt } from "@/patches/merge/merge-attempts";
import type { PrItem, PrRevision } from "@/patches/model/pull-request-model";
import { type MergeBase, useMergeBase } from "@/patches/model/use-merge-base";
import { type TargetBranchInfo, useTargetBranch } from "@/patches/model/use-target-branch";
import { useRepoContext } from "@/repo/repo-context";
import { usePrCommits } from "./use-pr-commits";
import { usePrFileChanges } from "./use-pr-file-changes";

/** One version of the code that is proposed. */
export interface PrVersion {
  /** Undefined for a pull request that names no commit. */
  readonly id: string | undefined;
  /** Of a pull request; undefined while nobody knows where it was branched off. */
  readonly range: CommitRange | undefined;
  /** So many commits are in it, as history tells. */
  readonly ownCount: number | undefined;
  /** The patches of a series, without its cover letter; empty for a pull request. */
  readonly series: readonly PatchEvent[];
}

/** The code that is proposed, as all parts of the page see it. */
export interface PrCode {
  readonly target: TargetBranchInfo;
  readonly mergeBase: MergeBase;
  readonly newest: PrVersion;
  /** Those of a pull request. */
  readonly commits: ReturnType<typeof usePrCommits>;
  /** Undefined while it isn't known, like the number of files. */
  readonly commitCount: number | undefined;
  readonly fileCount: number | undefined;
}

/** Whether the commits of a version may still come, rather than being out of reach. */
export function areCommitsAwaited(
  git: RepositoryGitPool,
  { mergeBase }: PrCode,
  range: CommitRange | undefined,
  { status }: GitRead<unknown>,
): boolean {
  return status === "reading" && hasGitServers(git) && (range !== undefined || mergeBase.computing);
}

/** The patches of a version, without its cover letter; none for a pull request. */
export function seriesOf(revision: PrRevision | undefined): readonly PatchEvent[] {
  return revision?.type === "patch-set" ? revision.patches.filter(({ isCoverLetter }) => !isCoverLetter) : [];
}

function useNewestVersion(pr: PrItem, { bases, ownCount }: MergeBase): PrVersion {
  const isPatch = pr.itemType === "patch";
  const { commitId: tipCommitId, cloneUrls } = pr.tip;
  const series = seriesOf(pr.revisions.at(-1));
  const id = isPatch ? series.map((patch) => patch.id).join() : tipCommitId;
  const urlList = cloneUrls.join("\n");
  // biome-ignore lint/correctness/useExhaustiveDependencies: the id names the patches
  return useMemo((): PrVersion => {
    if (isPatch || !tipCommitId || !bases) return { id, range: undefined, ownCount, series };
    const fallbackUrls = urlList.split("\n").filter(Boolean);
    return { id, range: { tipCommitId, bases, fallbackUrls }, ownCount, series };
  }, [id, isPatch, tipCommitId, bases, ownCount, urlList]);
}

export function usePrCode(pr: PrItem, mergeAttempt: MergeAttempt | undefined): PrCode {
  const { pool } = useRepoContext().git;
  const target = useTargetBranch(pr.targetBranch, mergeAttempt);
  const mergeBase = useMergeBase(pr, target);
  const newest = useNewestVersion(pr, mergeBase);
  const commits = usePrCommits(pool, newest.range);
  const changes = usePrFileChanges(pool, commits.state.status === "reading" ? undefined : newest.range);
  const isPatch = pr.itemType === "patch";
  const commitCount = commits.state.status === "read" ? commits.state.value.length : undefined;
  const { series } = newest;
  const seriesFileCount = usePatchChangedFiles(series)?.length;
  return {
    target,
    mergeBase,
    newest,
    commits,
    commitCount: isPatch ? series.length : commitCount,
    fileCount: isPatch ? seriesFileCount : changes?.length,
  };
}
