import { useMemo } from "react";
import type { CommentThreadContextValue } from "@/conversation/comments/comment-thread-context";
import type { RepoCoordinate } from "@/events/coordinates";
import { useActivePubkey } from "@/identity/accounts/use-signer-account";
import type { ItemDetail } from "@/repo/items/item-detail";
import { isElsewhere } from "@/repo/items/item-repository";
import { useItemEssentials } from "@/repo/items/use-item-status";
import { useRepoContext } from "@/repo/repo-context";
import { type ItemRights, itemDestinations, itemRights, peopleNearItem } from "./item-facts";

interface ItemPage {
  readonly rights: ItemRights;
  /** The item belongs to another repository than the one that is open. */
  readonly isForeign: boolean;
  /** Where everything goes that is done to the item. */
  readonly repoCoords: readonly RepoCoordinate[];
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
  const { repo, itemRelays } = useRepoContext();
  const visitor = useActivePubkey();
  const isForeign = isElsewhere(item, repo);
  useItemEssentials(isForeign && !itemRelays.isPrivate ? event : undefined);
  const repoCoords = useSameList(itemDestinations(item));
  const priorityPubkeys = useSameList(peopleNearItem(item));
  const authorised = useSameList([...item.authorisedUsers]);
  const thread = useMemo(
    () => ({ rootEvent: event, repoCoords, priorityPubkeys, authorizedPubkeys: new Set(authorised) }),
    [event, repoCoords, priorityPubkeys, authorised],
  );
  return { rights: itemRights(item, visitor), isForeign, repoCoords, priorityPubkeys, thread };
}

function useSameList<Text extends string>(list: readonly Text[]): readonly Text[] {
  const text = JSON.stringify(list);
  return useMemo((): Text[] => JSON.parse(text), [text]);
}
