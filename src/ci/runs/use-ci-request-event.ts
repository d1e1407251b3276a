import { namedRequest, type RunRequest } from "@/ci/trust/run-request";
import { type CiRunGroup, outcomeOf } from "@/events/ci/ci-run-groups";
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
  return event && namedRequest(run, (named) => (named === event.id ? event : undefined));
}
