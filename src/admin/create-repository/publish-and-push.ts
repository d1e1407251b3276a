import { repoCoordinate } from "@/events/coordinates";
import { throwIfAborted } from "@/lib/abort-signals";
import { eventStore } from "@/nostr/event-store";
import { outboxStore } from "@/nostr/outbox/outbox";
import { publishToGraspRelays } from "@/nostr/outbox/publish-to-each-relay";
import type { CreationStep } from "./creation-steps";
import type { PendingRepositoryCreation } from "./pending-creations";
import { pushInitialCommit } from "./push-initial-commit";

/**
 * Brings a public repository into being. Its servers take the events before the code that these name; the rest of the
 * world hears of its branch only once somebody serves it.
 */
export async function publishAndPushNewRepository(
  creation: PendingRepositoryCreation,
  signal: AbortSignal,
  onStep: (step: CreationStep) => void,
): Promise<void> {
  const { pubkey, identifier, announcement, state, relayUrls, cloneUrls } = creation;
  onStep("publishing-announcement");
  await publishToGraspRelays(announcement, relayUrls, signal);
  throwIfAborted(signal);
  await outboxStore.publish(announcement, [`outbox:${pubkey}`, "git-index", "fallback-relays"]);
  eventStore.add(announcement);

  onStep("publishing-state");
  await publishToGraspRelays(state, relayUrls, signal);
  throwIfAborted(signal);

  onStep("pushing");
  const pushes = await Promise.allSettled(cloneUrls.map((url) => pushInitialCommit(url, creation, signal)));
  throwIfAborted(signal);
  if (pushes.every(({ status }) => status === "rejected")) {
    const problems = pushes.map((push, position) => {
      const reason: unknown = push.status === "rejected" ? push.reason : undefined;
      return `${cloneUrls[position]}: ${reason instanceof Error ? reason.message : reason}`;
    });
    throw new Error(["Git push failed on all servers:", ...problems].join("\n"));
  }
  const groups = [`outbox:${pubkey}`, repoCoordinate(pubkey, identifier), "fallback-relays"];
  await outboxStore.publish(state, groups);
}
