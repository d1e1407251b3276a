import { groupBy } from "@/lib/group-by";
import type { CoordinatorScope, RunEntry } from "./run-filters";

export type CoordinatorAvailability = "watching" | "ready";

export interface CoordinatorOption {
  readonly pubkey: string;
  readonly runCount: number;
  /** Undefined for one that isn't there at the moment. */
  readonly availability: CoordinatorAvailability | undefined;
  readonly level: RunEntry["level"];
}

const BY_LEVEL: readonly RunEntry["level"][] = ["requested", "previously-requested", "unassociated"];

/** The coordinators that signed the runs: first those that are there, then those that the maintainers chose. */
export function coordinatorOptions(
  entries: readonly RunEntry[],
  availability: ReadonlyMap<string, CoordinatorAvailability>,
): CoordinatorOption[] {
  const options = Array.from(
    groupBy(entries, ({ run }) => run.pubkey),
    ([pubkey, [first, ...others]]) => ({
      pubkey,
      runCount: others.length + 1,
      availability: availability.get(pubkey),
      level: first.level,
    }),
  );
  return options.sort(
    (a, b) =>
      Number(b.availability !== undefined) - Number(a.availability !== undefined) ||
      BY_LEVEL.indexOf(a.level) - BY_LEVEL.indexOf(b.level) ||
      b.runCount - a.runCount ||
      (a.pubkey < b.pubkey ? -1 : 1),
  );
}

/** Whether people look at runs only of coordinators that no maintainer chose. */
export function showsOnlyUnassociated(
  options: readonly CoordinatorOption[],
  scope: CoordinatorScope,
): boolean {
  const unassociated = options.filter(({ level }) => level === "unassociated");
  if (unassociated.length === 0) return false;
  if (scope === "all") return unassociated.length === options.length;
  return scope === "unassociated" || unassociated.some(({ pubkey }) => pubkey === scope);
}
