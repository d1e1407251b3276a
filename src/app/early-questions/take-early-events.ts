import { isEvent } from "applesauce-core/helpers/event";
import type { EarlyAnswers } from "@/lib/early-answers";
import { eventStore, storedDeletionsAwaited } from "@/nostr/event-store";

/** Takes over the events that were found while the client's code was being fetched. The store checks them. */
export async function takeEarlyEvents(): Promise<void> {
  const answers = globalThis.earlyAnswers;
  if (!answers) return;
  await storedDeletionsAwaited();
  const take = ({ relay, event }: EarlyAnswers["events"][number]) => {
    if (isEvent(event)) eventStore.add(event, relay);
  };
  answers.events.forEach(take);
  answers.onEvent = take;
}
