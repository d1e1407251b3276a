import { type ActionContext, ActionRunner } from "applesauce-actions";
import { castUser } from "applesauce-common/casts/user";
import type { NostrEvent } from "applesauce-core/helpers/event";
import { RELAY_LIST_KIND } from "@/events/event-kinds";
import { readMailboxes } from "@/events/lists/mailboxes";
import { eventStore } from "@/nostr/event-store";
import { bestEffortRelayGroupId, fixedRelayGroupId } from "@/nostr/outbox/relay-group-id";
import { publishEvent } from "@/nostr/publish-event";
import { accounts } from "./accounts";

/**
 * Hands what an action signed to the publishing queue. A changed relay list must reach the relays it now names; those
 * it named before are told as well, but may be the very ones that no longer answer.
 */
export async function publishActionEvent(event: NostrEvent, previousOutboxes: string[] = []): Promise<void> {
  if (event.kind !== RELAY_LIST_KIND) return publishEvent(event);
  const previous = fixedRelayGroupId(previousOutboxes);
  const next = fixedRelayGroupId(readMailboxes(event).outboxes);
  await publishEvent(
    event,
    [previous && bestEffortRelayGroupId(previous), next].filter((id) => id !== undefined),
  );
}

class AccountActionRunner extends ActionRunner {
  /**
   * Each run belongs to the account that is active as it begins, and signs with it to the end: its checks and relays
   * are that account's, whoever is chosen meanwhile.
   */
  protected override async getContext(): Promise<ActionContext> {
    const account = accounts.active;
    if (account === undefined) throw new Error("No active account");
    const context: ActionContext = {
      self: account.pubkey,
      user: castUser(account.pubkey, eventStore),
      events: eventStore,
      signer: account,
      sign: (draft) => account.signEvent(draft),
      publish: (event, relays) => this.publish(event, relays),
      run: (action, ...args) => action(...args)(context),
    };
    return context;
  }
}

/** Runs what people do to their own profile and lists: signs, stores and publishes it. */
export const actionRunner = new AccountActionRunner(eventStore, accounts.signer, publishActionEvent);
