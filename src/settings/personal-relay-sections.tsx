/*
 * Shows the outbox and inbox halves of the signed-in account's relay list as two settings
 * sections. Both exported sections only choose wording, a half and a pair of actions; the shared
 * PersonalRelaysSection does the work. It reads the list event, hands the chosen half to
 * RelayListEditor, and sends each add or remove through the preflight's execute to the action
 * runner.
 */
import { Inbox, type LucideIcon, Send } from "lucide-react";
import { RELAY_LIST_KIND } from "@/events/event-kinds";
import { type Mailboxes, readMailboxes } from "@/events/lists/mailboxes";
import { actionRunner } from "@/identity/accounts/action-runner";
import { useSignerAccount } from "@/identity/accounts/use-signer-account";
import {
  addInboxRelaysAction,
  addOutboxRelaysAction,
  removeInboxRelaysAction,
  removeOutboxRelaysAction,
} from "@/identity/own-lists/relay-list-actions";
import { usePersonalReplaceablePreflight } from "@/nostr/read-before-write/use-personal-list-preflight";
import { useReplaceableEvent } from "@/nostr/use-replaceable-event";
import { SettingsSection } from "@/ui/settings-section";
import { RelayListEditor } from "./relay-list-editor";

export function OutboxRelaysSection() {
  return (
    <PersonalRelaysSection
      icon={Send}
      title="Outbox Relays"
      description="Relays where your events are published for others to find"
      use="outboxes"
      add={addOutboxRelaysAction}
      remove={removeOutboxRelaysAction}
    />
  );
}

export function InboxRelaysSection() {
  return (
    <PersonalRelaysSection
      icon={Inbox}
      title="Inbox Relays"
      description="Relays used by other users to send you events"
      use="inboxes"
      add={addInboxRelaysAction}
      remove={removeInboxRelaysAction}
    />
  );
}

type RelayListAction = typeof addInboxRelaysAction;

interface PersonalRelaysSectionProps {
  icon: LucideIcon;
  title: string;
  description: string;
  /**
   * Must name the same half that `add` and `remove` change: the types would also accept a
   * mismatched pair.
   */
  use: keyof Mailboxes;
  add: RelayListAction;
  remove: RelayListAction;
}

/** Half of the signed-in person's own relay list; every change is published. */
function PersonalRelaysSection({ use, add, remove, ...heading }: PersonalRelaysSectionProps) {
  const account = useSignerAccount();
  const relayList = useReplaceableEvent(RELAY_LIST_KIND, account?.pubkey);
  const { execute } = usePersonalReplaceablePreflight();
  // Stands below the hooks, so their order stays the same when somebody logs in or out.
  if (!account) return null;

  // change(add) gives the handler that takes a relay. The action works on the `current` that
  // execute passes in, not on the relayList rendered here.
  const change = (action: RelayListAction) => (relay: string) =>
    execute(RELAY_LIST_KIND, (current) => actionRunner.run(action, current, relay));
  return (
    <SettingsSection {...heading}>
      <RelayListEditor
        label={heading.title.toLowerCase()}
        relays={relayList ? readMailboxes(relayList)[use] : []}
        onAdd={change(add)}
        onRemove={change(remove)}
      />
    </SettingsSection>
  );
}
