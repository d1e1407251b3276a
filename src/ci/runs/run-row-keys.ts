import { type CiRunGroup, ciRunIdentityKey, outcomeOf } from "@/events/ci/ci-run-groups";

/** A run keeps its key from the queue to its result, so that a row which somebody opened stays open. */
export function runRowKeys(runs: readonly CiRunGroup[]): string[] {
  const taken = new Set<string>();
  return runs.map((run) => {
    const outcome = outcomeOf(run);
    const identity = outcome && ciRunIdentityKey(outcome);
    if (!identity || taken.has(identity)) return run.key;
    taken.add(identity);
    return identity;
  });
}
