import type { EventTemplate, NostrEvent } from "applesauce-core/helpers/event";
import { RELAY_LIST_KIND } from "@/events/event-kinds";
import { readMailboxes } from "@/events/lists/mailboxes";
import { bestEffortRelayGroupId, fixedRelayGroupId } from "@/nostr/outbox/relay-group-id";
import { publishEvent } from "@/nostr/publish-event";
import { accounts } from "./accounts";

export interface ActionContext {
  /** The public key of whoever acts. */
  self: string;
  sign: (template: EventTemplate) => Promise<NostrEvent>;
  /** Done when the event is shown in the app and queued for its relays. */
  publish: (event: NostrEvent, previousOutboxes?: string[]) => Promise<void>;
}

export type Action = (context: ActionContext) => Promise<void>;

/** Runs what people do to their own profile and lists. */
export const actionRunner = {
  /**
   * Each run belongs to the account that is active as it begins, and that one signs to the end: the checks and lists it
   * starts from are that account's, whoever is chosen meanwhile.
   */
  async run<Args extends unknown[]>(action: (...args: Args) => Action, ...args: Args): Promise<void> {
    const account = accounts.active;
    if (account === undefined) throw new Error("No active account");
    await action(...args)({
      self: account.pubkey,
      sign: (template) => account.signEvent(template),
      publish: publishActionEvent,
    });
  },
};

/**
 * Hands a signed event to the publishing queue. A changed relay list must reach the relays it now names; those it named
 * before are told as well, but may be the very ones that no longer answer.
 */
async function publishActionEvent(event: NostrEvent, previousOutboxes: string[] = []): Promise<void> {
  if (event.kind !== RELAY_LIST_KIND) return publishEvent(event);
  const previous = fixedRelayGroupId(previousOutboxes);
  const next = fixedRelayGroupId(readMailboxes(event).outboxes);
  const groups = [previous && bestEffortRelayGroupId(previous), next];
  await publishEvent(
    event,
    groups.filter((id) => id !== undefined),
  );
}
