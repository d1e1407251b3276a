import { useEffect } from "react";
import { commitOn } from "@/git/pool/clone-url-tracker";
import type { GitPoolState } from "@/git/pool/pool-state";
import type { RecoveryState } from "@/ui/feedback/use-auto-retry";
import { fullRefName } from "./ref-list";
import type { ShownPlace } from "./use-shown-ref";

/** A commit is signed a little before it is pushed: what could not be read is read as soon as a server has it. */
export function useRetryOnArrival(
  { urls }: Pick<GitPoolState, "urls">,
  place: ShownPlace | undefined,
  { automatic, retry }: RecoveryState,
): void {
  const ref = place?.ref && fullRefName(place.ref);
  const hasArrived =
    ref !== undefined && [...urls.values()].some((server) => commitOn(server, ref) === place?.commitId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only the arrival is a reason, not the next failure
  useEffect(() => {
    if (hasArrived && automatic) retry();
  }, [hasArrived]);
}
