import type { NostrEvent } from "applesauce-core/helpers/event";
import { REPO_STATE_KIND } from "@/events/event-kinds";
import { getStateRefs } from "@/events/repository/state-event";
import { tagValue } from "@/events/tag-values";
import { getGraspServiceAddress } from "@/lib/grasp-clone-url";
import { graspServiceListIncludes, graspServiceWsUrl } from "@/lib/grasp-service-address";
import { isNewerEvent } from "@/lib/newest-first";
import { isValidEvent } from "@/nostr/event-store";
import type { RelayAnswer } from "@/nostr/outbox/publish-to-each-relay";
import { relayPool } from "@/nostr/relay-pool";
import { queryRelayToCompletion } from "@/nostr/subscriptions/query-to-completion";
import { PATIENCE_MS } from "@/nostr/subscriptions/relay-progress";

// Before a push, the new state event goes to the relays of the servers. One that waits for the commits holds it back
// ("purgatory"); one that doesn't may already announce commits that its git server never got.

/** The new state event, and what each relay of a GRASP server said to it. */
export interface StatePublication {
  readonly event: NostrEvent;
  readonly answers: readonly RelayAnswer[];
}

/** What became of the state event on the relay that belongs to a clone URL. */
export interface StateOnServer {
  readonly state: NostrEvent;
  readonly relayUrl: string;
  readonly answer: RelayAnswer | undefined;
}

export function stateOnServer(
  cloneUrl: string,
  publication: StatePublication | undefined,
): StateOnServer | undefined {
  const service = getGraspServiceAddress(cloneUrl);
  if (!publication || service === undefined) return undefined;
  const answer = publication.answers.find(({ from }) => graspServiceListIncludes(from, [service]));
  return { state: publication.event, relayUrl: answer?.from ?? graspServiceWsUrl(service), answer };
}

export function isInPurgatory(answer: RelayAnswer | undefined): boolean {
  return answer?.ok === true && /^\s*purgatory:/i.test(answer.message ?? "");
}

/** What the relay serves now. */
export interface ServedState {
  readonly hasEvent: boolean;
  readonly currentId: string | undefined;
  /** Both questions were answered to the end. */
  readonly isComplete: boolean;
}

export async function readServedState({ state, relayUrl }: StateOnServer): Promise<ServedState> {
  const { id, pubkey } = state;
  const identifier = tagValue(state, "d") ?? "";
  const [exact, current] = await Promise.all([
    queryRelayToCompletion(relayPool, relayUrl, [{ ids: [id], authors: [pubkey] }], PATIENCE_MS),
    queryRelayToCompletion(
      relayPool,
      relayUrl,
      [{ kinds: [REPO_STATE_KIND], authors: [pubkey], "#d": [identifier], limit: 1 }],
      PATIENCE_MS,
    ),
  ]);
  return {
    hasEvent: exact.events.some((event) => event.id === id),
    currentId: current.events[0]?.id,
    isComplete: exact.complete && current.complete,
  };
}

export function describeServedState(
  { state, answer }: Pick<StateOnServer, "state" | "answer">,
  { hasEvent, currentId, isComplete }: ServedState,
): { text: string; isWarning: boolean } {
  const isHeldBack = isInPurgatory(answer);
  if (hasEvent) {
    const text = isHeldBack
      ? "The relay is broadcasting this event even though it reported that the event was in purgatory"
      : "The relay is broadcasting this state event";
    const ending =
      currentId === state.id
        ? " as the current repository state."
        : currentId === undefined
          ? "."
          : `, but its current state is ${currentId.slice(0, 8)}.`;
    return { text: text + ending, isWarning: isHeldBack };
  }
  if (!isComplete)
    return { text: "The relay check did not complete, so its state is unknown.", isWarning: false };
  if (isHeldBack) {
    return {
      text: "The event is not being broadcast, which is expected while it remains in purgatory.",
      isWarning: false,
    };
  }
  if (!answer?.ok) return { text: "The state event is not being broadcast by this relay.", isWarning: false };
  const ending = currentId === undefined ? "." : `; its current state is ${currentId.slice(0, 8)}.`;
  return { text: `The relay accepted the event but is not broadcasting it${ending}`, isWarning: true };
}

/** A server takes a push only for a signed state. Its relay shows that once the commits are in place. */
const STATE_OF_PUSH_MS = 10_000;
const BETWEEN_LOOKS_MS = 500;

/**
 * Whether everybody follows the state, not one that another maintainer signed for a commit which a server has for the
 * branch.
 */
export async function prevailsOver(
  state: NostrEvent,
  rival: { refName: string; commitId: string },
  relays: readonly string[],
  maintainers: readonly string[],
): Promise<boolean> {
  const states = {
    kinds: [REPO_STATE_KIND],
    authors: [...maintainers],
    "#d": [tagValue(state, "d") ?? ""],
  };
  const leadsToRival = (event: NostrEvent) =>
    isValidEvent(event) &&
    getStateRefs(event).some(({ name, commitId }) => name === rival.refName && commitId === rival.commitId);
  for (const start = Date.now(); ; ) {
    const answers = await Promise.all(
      relays.map((relay) => queryRelayToCompletion(relayPool, relay, [states], PATIENCE_MS)),
    );
    const rivals = answers.flatMap(({ events }) => events.filter(leadsToRival));
    if (rivals.length > 0) return rivals.every((event) => isNewerEvent(state, event));
    if (Date.now() - start >= STATE_OF_PUSH_MS) return answers.every(({ complete }) => complete);
    await new Promise((resolve) => setTimeout(resolve, BETWEEN_LOOKS_MS));
  }
}
