import { repoCoordinate } from "@/events/coordinates";
import { pushInitialCommit } from "@/git/push/push-initial-commit";
import { classifyGitError, RefusedRequestError } from "@/git/wire/git-errors";
import { throwIfAborted } from "@/lib/abort-signals";
import { getGraspServiceAddress } from "@/lib/grasp-clone-url";
import { eventStore } from "@/nostr/event-store";
import { outboxStore } from "@/nostr/outbox/outbox";
import { publishToGraspRelays } from "@/nostr/outbox/publish-to-each-relay";
import type { CreationStep, ServerWithoutCode } from "./creation-steps";
import type { PendingRepositoryCreation } from "./pending-creations";

/**
 * Brings a public repository into being. Its servers take the events before the code that these name; the rest of the
 * world hears of its branch only once somebody serves it. Gives the servers that didn't take it.
 */
export async function publishAndPushNewRepository(
  creation: PendingRepositoryCreation,
  signal: AbortSignal,
  onStep: (step: CreationStep) => void,
): Promise<readonly ServerWithoutCode[]> {
  const { pubkey, identifier, announcement, state, relayUrls, cloneUrls } = creation;
  const repository = repoCoordinate(pubkey, identifier);
  onStep("publishing-announcement");
  await publishToGraspRelays(announcement, relayUrls, signal);
  throwIfAborted(signal);
  // A server that is away now has to hear of the repository later, or it would refuse every push.
  await outboxStore.publish(announcement, [`outbox:${pubkey}`, repository, "git-index", "fallback-relays"]);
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
  await outboxStore.publish(state, [`outbox:${pubkey}`, repository, "fallback-relays"]);
  return cloneUrls.flatMap((url, position) => {
    const push = pushes[position];
    if (push?.status !== "rejected") return [];
    return { address: getGraspServiceAddress(url) ?? url, hasRefused: isRefusal(push.reason) };
  });
}

/** Not just away or in trouble, which may be over with the next push. */
function isRefusal(failure: unknown): boolean {
  const { kind } = classifyGitError(failure);
  return failure instanceof RefusedRequestError || kind === "unauthorized" || kind === "http-error";
}
