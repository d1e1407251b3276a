import { useState } from "react";
import type { RepositoryCoordinatorEntry } from "./coordinator-state";
import type { RepositoryCoordinatorState } from "./use-coordinator-state";

/**
 * The live coordinators; undefined until the relays have told of them, since all others count as offline. A relay that
 * joins later doesn't take them away again.
 */
export function useKnownCoordinators(
  state: RepositoryCoordinatorState | undefined,
): readonly RepositoryCoordinatorEntry[] | undefined {
  const [areTold, setAreTold] = useState(false);
  if (state && state.reading !== "loading" && !areTold) setAreTold(true);
  return areTold ? state?.coordinators : undefined;
}
