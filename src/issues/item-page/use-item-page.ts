import { useMemo } from "react";
import type { CommentThreadContextValue } from "@/conversation/comments/comment-thread-context";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import type { ItemDetail } from "@/repo/items/item-detail";
import { useRepoContext } from "@/repo/repo-context";
import { type ItemRights, itemDestinations, itemRights, peopleNearItem } from "./item-facts";

interface ItemPage {
  readonly rights: ItemRights;
  /** Where everything goes that is done to the item. */
  readonly repoCoords: readonly string[];
  /** Offered first when somebody is mentioned. */
  readonly priorityPubkeys: readonly string[];
  /** What the comments on it are told. */
  readonly thread: CommentThreadContextValue;
}

/**
 * What all parts of an item's page need besides the item. An item is another object with each answer to it: the lists
 * given here stay the same while they say the same, so that not every comment is drawn anew.
 */
export function useItemPage(item: ItemDetail): ItemPage {
  const { event } = item;
  const { repo } = useRepoContext();
  const visitor = useActivePubkey();
  const repoCoords = useSameList(itemDestinations(item, repo));
  const priorityPubkeys = useSameList(peopleNearItem(item, repo));
  const authorised = useSameList([...item.authorisedUsers]);
  const thread = useMemo(
    () => ({ rootEvent: event, repoCoords, priorityPubkeys, authorizedPubkeys: new Set(authorised) }),
    [event, repoCoords, priorityPubkeys, authorised],
  );
  return { rights: itemRights(item, repo, visitor), repoCoords, priorityPubkeys, thread };
}

function useSameList(list: readonly string[]): readonly string[] {
  const text = JSON.stringify(list);
  return useMemo((): string[] => JSON.parse(text), [text]);
}
