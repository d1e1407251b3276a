import { outcomeOf, type RunRequest, requestBehindRun } from "@/ci/trust/maintainer-requests";
import type { CiRunGroup } from "@/events/ci/ci-run-groups";
import { isHex64 } from "@/lib/identifier-patterns";
import { useEventByPointer } from "@/nostr/use-event";
import { useRepoContext } from "@/repo/repo-context";

/** What somebody asked for that the run rests on, once that has been found with their signature. */
export function useCiRequestEvent(run: CiRunGroup): RunRequest | undefined {
  const { repo } = useRepoContext();
  const outcome = outcomeOf(run);
  const {
    eventId: id = "",
    relay,
    pubkey: author,
  } = outcome?.manualTriggerRef ?? outcome?.serviceRequestRef ?? {};
  const relays = [...(relay ? [relay] : []), ...repo.relays]; // of a private repository no others may hear of it
  const event = useEventByPointer(isHex64(id) ? { id, author, relays } : undefined);
  return event && requestBehindRun(run, [event.pubkey], new Map([[event.id, event]]));
}
