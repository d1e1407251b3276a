import type { NostrEvent } from "applesauce-core/helpers/event";

export interface ThreadResolution {
  event: NostrEvent;
  /** Whether it closes the thread; otherwise it only proposes to. */
  authorised: boolean;
}

/**
 * What became of a thread that the given comments call resolved, oldest first. A maintainer's word counts, whoever
 * said so before.
 */
export function findThreadResolution(
  resolutions: readonly NostrEvent[],
  authorised: ReadonlySet<string> | undefined,
): ThreadResolution | undefined {
  const counts = ({ pubkey }: NostrEvent) => !authorised?.size || authorised.has(pubkey);
  const event = resolutions.find(counts) ?? resolutions[0];
  return event && { event, authorised: counts(event) };
}
