import { useIsLate } from "@/ui/use-is-late";
import type { RepositoryCoordinatorEntry } from "./coordinator-state";
import type { RepositoryCoordinatorState } from "./use-coordinator-state";

/** A relay that says nothing at all must not hold the others' answers back for ever. */
const LONGEST_WAIT_MS = 5_000;

/** The live coordinators; undefined until the relays have told of them, since all others count as offline. */
export function useKnownCoordinators(
  state: RepositoryCoordinatorState | undefined,
): readonly RepositoryCoordinatorEntry[] | undefined {
  const isLate = useIsLate(LONGEST_WAIT_MS);
  return state?.settled || isLate ? state?.coordinators : undefined;
}
