import { use$ } from "applesauce-react/hooks/use-$";
import { kindsWithLists } from "@/events/items/item-events";
import { eventStore } from "@/nostr/event-store";
import { relayPool } from "@/nostr/relay-pool";
import { readFromRelays } from "@/nostr/subscriptions/read-from-relays";
import { type Reading, watchFirstAnswers } from "@/nostr/subscriptions/relay-progress";
import type { ItemDetail } from "@/repo/items/item-detail";
import { useRepoContext } from "@/repo/repo-context";

/**
 * How far the repository's relays were read for what was said about an item, and for what became of it. Until one of them
 * has told, an item without comments may have many, and an open one may be closed.
 */
export function useDiscussionReading(itemId: string): Reading {
  const { repoRelayGroup } = useRepoContext().itemRelays;
  const reading = use$(() => {
    const filters = [
      { kinds: kindsWithLists("e"), "#e": [itemId] },
      { kinds: kindsWithLists("E"), "#E": [itemId] },
    ];
    return readFromRelays(relayPool, repoRelayGroup, filters, eventStore, { watch: watchFirstAnswers });
  }, [itemId, repoRelayGroup]);
  return reading ?? "loading";
}

/** No relay has told anything: what isn't at hand may be there all the same. */
export function isUntold(reading: Reading): reading is "loading" | "unread" {
  return reading === "loading" || reading === "unread";
}

/** That there are no comments is only known once some relay has told. */
export function knownCommentCount(
  { commentCount }: Pick<ItemDetail, "commentCount">,
  reading: Reading,
): number | undefined {
  return commentCount === 0 && isUntold(reading) ? undefined : commentCount;
}
