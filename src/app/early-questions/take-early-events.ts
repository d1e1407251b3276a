import { isEvent } from "applesauce-core/helpers/event";
import { tagValue } from "@/events/tag-values";
import type { EarlyAnswers } from "@/lib/early-answers";
import { eventStore, storedDeletionsAwaited } from "@/nostr/event-store";
import { fetchReplaceableIfMissing } from "@/nostr/loaders/stored-replaceable";

async function take({ relay, event }: EarlyAnswers["events"][number]): Promise<void> {
  if (!isEvent(event)) return;
  await storedDeletionsAwaited(); // what was deleted must not show again
  // A copy of what this device has checked before needs no check.
  await fetchReplaceableIfMissing(event.kind, event.pubkey, tagValue(event, "d"));
  eventStore.add(event, relay);
}

/** Takes over the events that were found while the client's code was being fetched. The store checks them. */
export function takeEarlyEvents(): Promise<unknown> {
  const answers = globalThis.earlyAnswers;
  if (!answers) return Promise.resolve();
  answers.onEvent = take;
  return Promise.all(answers.events.map(take));
}
