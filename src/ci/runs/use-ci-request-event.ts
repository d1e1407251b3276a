import { namedRequest, type RunRequest } from "@/ci/trust/run-request";
import { coordinatesBelongToRepo } from "@/events/authority/repository-coordinates";
import { type CiRunGroup, outcomeOf } from "@/events/ci/ci-run-groups";
import { repositoriesOf } from "@/events/items/item-events";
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
  // What somebody asked for in another repository has nothing to do with a run here.
  if (!event || !coordinatesBelongToRepo(repositoriesOf(event), repo)) return undefined;
  return namedRequest(run, (named) => (named === event.id ? event : undefined));
}
