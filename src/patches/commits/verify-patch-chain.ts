import type { PatchEvent } from "@/events/items/patch-event";
import type { GitServerPool } from "@/git/pool/git-server-pool";
import { workInSlices } from "@/lib/hand-back-thread";
import { SharedRun } from "@/lib/shared-work";
import { type RebuildProblem, type RebuiltCommit, readSeriesFiles, rebuildCommit } from "./rebuild-commit";

/** Whether a patch gives the very commit that it names. */
export type PatchVerification =
  | { status: "match" | "mismatch"; computed: string; claimed: string }
  | { status: "unavailable"; reason: string };

/** By the ids of the patch events. */
type PatchVerifications = ReadonlyMap<string, PatchVerification>;

const unavailable = (reason: string): PatchVerification => ({ status: "unavailable", reason });

function describeProblem(problem: RebuildProblem): string {
  switch (problem.problem) {
    case "no-commit-id":
      return "No commit ID tag on this patch";
    case "no-diff":
      return "No diff content in patch";
    case "encoded":
      return "Encoded mail — git may read it otherwise";
    case "no-author":
      return "No author tag — cannot reconstruct commit object";
    case "conflicts": {
      const [conflict] = problem.conflicts;
      const kind = conflict && "problem" in conflict ? conflict.problem : undefined;
      if (kind === "unread") return `Could not fetch original content for ${conflict?.path}`;
      if (kind === "binary") return `Cannot check the binary change of ${conflict?.path}`;
      return `Patch failed to apply for ${conflict?.path}`;
    }
  }
}

async function verify(
  chain: readonly PatchEvent[],
  pool: GitServerPool,
  signal: AbortSignal,
  fallbackUrls: readonly string[] | undefined,
): Promise<PatchVerifications> {
  const all = (reason: string) => new Map(chain.map(({ id }) => [id, unavailable(reason)]));
  const base = chain[0]?.parentCommitId;
  if (!base) return all("No parent-commit tag on root patch");
  const files = await readSeriesFiles(chain, base, pool, signal, fallbackUrls);
  signal.throwIfAborted();
  if (!files) return all("Could not fetch base commit from git server");

  const verdicts = all("Previous patch in chain failed verification");
  let parent = base;
  for (const patch of chain) {
    const steps = rebuildCommit(patch, files, { parent, fit: "exact" });
    const commit: RebuiltCommit | RebuildProblem = await workInSlices(steps, signal);
    if ("problem" in commit) {
      verdicts.set(patch.id, unavailable(describeProblem(commit)));
      break;
    }
    const { hash: computed, claimed } = commit;
    verdicts.set(patch.id, { status: computed === claimed ? "match" : "mismatch", computed, claimed });
    parent = claimed;
  }
  return verdicts;
}

const cacheKey = (chain: readonly PatchEvent[]) =>
  `patch-verify-v1:${chain[0]?.parentCommitId ?? "unknown"}:${chain.map(({ id }) => id).join(",")}`;

/** What was found out about the series in this tab: verdicts that servers cannot change any more. */
export function readCachedPatchVerification(chain: readonly PatchEvent[]): PatchVerifications | undefined {
  if (chain.length === 0) return undefined;
  try {
    const stored = sessionStorage.getItem(cacheKey(chain));
    return stored ? new Map(JSON.parse(stored)) : undefined;
  } catch {
    return undefined; // unreadable, or the browser keeps nothing for this site
  }
}

function cacheVerdicts(chain: readonly PatchEvent[], verdicts: PatchVerifications): void {
  const final = [...verdicts].filter(([, { status }]) => status !== "unavailable");
  if (final.length === 0) return;
  try {
    sessionStorage.setItem(cacheKey(chain), JSON.stringify(final));
  } catch {
    // full, or forbidden: it is worked out again
  }
}

const runs = new SharedRun<PatchVerifications>();

/** Makes the commits of a series anew, each on the one before, and compares their ids with those that it names. */
export async function verifyPatchChain(
  chain: readonly PatchEvent[],
  pool: GitServerPool,
  signal?: AbortSignal,
  fallbackUrls?: readonly string[],
): Promise<PatchVerifications> {
  const cached = readCachedPatchVerification(chain);
  // What could not be checked may be by now.
  if (chain.every(({ id }) => cached?.has(id))) return cached ?? new Map();
  const run = async (runSignal: AbortSignal) => {
    const verdicts = await verify(chain, pool, runSignal, fallbackUrls);
    if (pool.cache.persistent) cacheVerdicts(chain, verdicts);
    return verdicts;
  };
  return runs.join(cacheKey(chain), run, signal);
}
