import { useMemo } from "react";
import type { CommentThreadContextValue } from "@/conversation/comments/comment-thread-context";
import { useAnswersToDeleted } from "@/conversation/drafts/answers-to-deleted";
import { useTextsTakenAlong } from "@/conversation/drafts/use-draft";
import { roleHistoryKey } from "@/events/authority/role-history";
import { judgeOf } from "@/events/authority/who-may-change-items";
import type { RepoCoordinate } from "@/events/coordinates";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import type { Reading } from "@/nostr/subscriptions/relay-progress";
import type { ItemDetail } from "@/repo/items/item-detail";
import { isElsewhere } from "@/repo/items/item-repository";
import { useItemEssentials } from "@/repo/items/use-item-status";
import { useRepoContext } from "@/repo/repo-context";
import { type ItemRights, itemDestinations, itemRights, peopleNearItem } from "./item-facts";
import { useDiscussionReading } from "./use-discussion-reading";

interface ItemPage {
  readonly rights: ItemRights;
  /** The item belongs to another repository than the one that is open. */
  readonly isForeign: boolean;
  /** Where everything goes that is done to the item. */
  readonly repoCoords: readonly RepoCoordinate[];
  /** Offered first when somebody is mentioned. */
  readonly priorityPubkeys: readonly string[];
  /** How far its discussion is known. */
  readonly reading: Reading;
  /** What the comments on it are told. */
  readonly thread: CommentThreadContextValue;
}

/**
 * What all parts of an item's page need besides the item. An item is another object with each answer to it: the lists
 * given here stay the same while they say the same, so that not every comment is drawn anew.
 */
export function useItemPage(item: ItemDetail): ItemPage {
  const { event } = item;
  const { repo, itemRelays } = useRepoContext();
  useAnswersToDeleted(event.id);
  useTextsTakenAlong(event.id);
  const visitor = useActivePubkey();
  const isForeign = isElsewhere(item, repo);
  const reading = useDiscussionReading(event.id);
  useItemEssentials(isForeign && !itemRelays.isPrivate ? event : undefined);
  const repoCoords = useSameList(itemDestinations(item));
  const priorityPubkeys = useSameList(peopleNearItem(item));
  const roles = roleHistoryKey(item.repository?.roleHistory);
  // biome-ignore lint/correctness/useExhaustiveDependencies: those who have the same roles judge alike
  const judge = useMemo(() => judgeOf(item.repository), [roles]);
  const thread = useMemo(
    () => ({ rootEvent: event, repoCoords, priorityPubkeys, judge }),
    [event, repoCoords, priorityPubkeys, judge],
  );
  return { rights: itemRights(item, visitor), isForeign, repoCoords, priorityPubkeys, reading, thread };
}

function useSameList<Text extends string>(list: readonly Text[]): readonly Text[] {
  const text = JSON.stringify(list);
  return useMemo((): Text[] => JSON.parse(text), [text]);
}
