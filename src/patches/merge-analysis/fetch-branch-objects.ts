import type { PackableObject } from "@/git/objects/git-objects";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { getPackableObjects } from "@/git/push/push-ref-update";
import { anyAbortSignal } from "@/lib/abort-signals";

const PR_BRANCH_FETCH_TIMEOUT_MS = 90_000;

/** What a pull request adds to its branch. */
export interface BranchRange {
  readonly tip: string;
  readonly mergeBase: string;
  readonly targetHead: string;
  /** Where its author keeps it. */
  readonly cloneUrls: readonly string[];
}

/** Reads the commits with all their files, as a push sends them. Fails when no server gives them in time. */
export async function fetchPrBranchObjects(
  pool: GitServerPool,
  { tip, mergeBase, targetHead, cloneUrls }: BranchRange,
  signal?: AbortSignal,
): Promise<readonly PackableObject[]> {
  const late = AbortSignal.timeout(PR_BRANCH_FETCH_TIMEOUT_MS);
  const reading = signal ? anyAbortSignal([late, signal]) : late;
  const objects = await getPackableObjects(pool, tip, [mergeBase, targetHead], reading, cloneUrls);
  if (objects) return objects;
  throw new Error(
    late.aborted
      ? "Timed out while fetching PR branch objects from the git server. Try again, or merge locally with tavrel if the server remains slow."
      : "Could not fetch the PR branch objects needed for the push. The PR author's clone URL may be unavailable.",
  );
}
