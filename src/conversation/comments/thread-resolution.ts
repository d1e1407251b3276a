import type { NostrEvent } from "applesauce-core/helpers/event";
import type { CommentThreadContextValue } from "./comment-thread-context";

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
  { judge, rootEvent }: Pick<CommentThreadContextValue, "judge" | "rootEvent">,
): ThreadResolution | undefined {
  const counts = (event: NostrEvent) => judge(event, rootEvent);
  const event = resolutions.find(counts) ?? resolutions[0];
  return event && { event, authorised: counts(event) };
}
