/*
 * Builds the actions that add relays to somebody's relay list or take them off, for reading or for
 * writing. Each edits a copy of the current tags, signs the next version and publishes it to
 * groups worked out from both the old and the new list. After that, the relays in use before the
 * change go to bringAlong.
 */
import type { NostrEvent } from "applesauce-core/helpers/event";
import { extraRelaysSetting } from "@/device/settings";
import { RELAY_LIST_KIND } from "@/events/event-kinds";
import { readMailboxes } from "@/events/lists/mailboxes";
import { nextListVersion, type TagsEdit } from "@/events/lists/own-list";
import { type MailboxUse, withoutRelay, withRelay } from "@/events/lists/relay-list-edits";
import { bringAlong } from "@/nostr/moving/bring-along";
import { publicationGroups } from "@/nostr/outbox/publish-groups";
import { fixedRelayGroupId, type RelayGroupId } from "@/nostr/outbox/relay-group-id";
import type { Action } from "../accounts/action-runner";

type RelayListAction = (current: NostrEvent | undefined, relays: string | string[]) => Action;

function relayListAction(use: MailboxUse, edit: (url: string, use: MailboxUse) => TagsEdit): RelayListAction {
  return (current, relays) =>
    async ({ self, sign, publish }) => {
      // Without a list there is nothing to remove, so nothing is signed or published. The
      // functions are compared by identity: withoutRelay must be passed in as it is, not wrapped.
      if (current === undefined && edit === withoutRelay) return;
      const edits = [relays].flat().map((url) => edit(url, use));
      // The edits run in the order given, each on the result of the one before. They start from a
      // copy, which leaves the tags array of the current event as it was.
      const next = nextListVersion(RELAY_LIST_KIND, current, (tags) =>
        edits.reduce<string[][]>((edited, apply) => apply(edited), [...tags]),
      );
      const list = await sign(next);
      await publish(list, publicationGroups(list, relaysToTell(list, current)));
      // Reached only once signing and publishing have succeeded, and not awaited, so the action
      // ends without it. The relays are read from the old list, not from the one just signed.
      void bringAlong(self, [], relaysInUse(current));
    };
}

/** Who names none reads or writes on the fallback relays. */
function relaysInUse(list: NostrEvent | undefined): string[] {
  const { inboxes, outboxes } = readMailboxes(list ?? { tags: [] });
  // Each side falls back by itself: with no inbox and one outbox, the result is the fallback
  // relays and then that outbox. Relays used on both sides stay in twice.
  return [inboxes, outboxes].flatMap((urls) => (urls.length > 0 ? urls : extraRelaysSetting.value));
}

/** The list must reach the relays it names. Those named before are told, but may be the very ones that no longer answer. */
function relaysToTell(list: NostrEvent, previous: NostrEvent | undefined): RelayGroupId[] {
  const [before, now] = [previous, list].map((event) =>
    fixedRelayGroupId(event ? readMailboxes(event).outboxes : []),
  );
  // Without earlier outboxes there is no id to put a prefix on, and the check keeps
  // "best-effort:undefined" from becoming a group. From one outbox to two, the result is the
  // best-effort group of the one, then the group of both.
  return [before && (`best-effort:${before}` as const), now].filter((group) => group !== undefined);
}

export const addInboxRelaysAction = relayListAction("read", withRelay);
export const removeInboxRelaysAction = relayListAction("read", withoutRelay);
export const addOutboxRelaysAction = relayListAction("write", withRelay);
export const removeOutboxRelaysAction = relayListAction("write", withoutRelay);
