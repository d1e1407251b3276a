import type { NostrEvent } from "applesauce-core/helpers/event";
import { RELAY_LIST_KIND } from "@/events/event-kinds";
import { readMailboxes } from "@/events/lists/mailboxes";
import { nextListVersion, type TagsEdit } from "@/events/lists/own-list";
import { type MailboxUse, withoutRelay, withRelay } from "@/events/lists/relay-list-edits";
import type { Action } from "../accounts/action-runner";

type RelayListAction = (current: NostrEvent | undefined, relays: string | string[]) => Action;

function relayListAction(use: MailboxUse, edit: (url: string, use: MailboxUse) => TagsEdit): RelayListAction {
  return (current, relays) =>
    async ({ sign, publish }) => {
      if (current === undefined && edit === withoutRelay) return;
      const edits = [relays].flat().map((url) => edit(url, use));
      const next = nextListVersion(RELAY_LIST_KIND, current, (tags) =>
        edits.reduce<string[][]>((edited, apply) => apply(edited), [...tags]),
      );
      // The relays written to so far must hear that this changes.
      await publish(await sign(next), current && readMailboxes(current).outboxes);
    };
}

export const addInboxRelaysAction = relayListAction("read", withRelay);
export const removeInboxRelaysAction = relayListAction("read", withoutRelay);
export const addOutboxRelaysAction = relayListAction("write", withRelay);
export const removeOutboxRelaysAction = relayListAction("write", withoutRelay);
