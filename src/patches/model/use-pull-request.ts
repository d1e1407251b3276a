import { use$ } from "applesauce-react/hooks/use-$";
import { eventStore } from "@/nostr/event-store";
import { type ItemThreadSearch, useItemThreadSearch } from "@/repo/items/use-item-thread-search";
import { useRepoContext } from "@/repo/repo-context";
import { type PrItem, prItemModel } from "./pull-request-model";
import { usePushOrder } from "./use-push-order";

/** A patch or pull request of the open repository, as its page shows it, and the search for it while it is missing. */
export function usePullRequest(rootId: string): ItemThreadSearch & { readonly pr: PrItem | undefined } {
  const { repo } = useRepoContext();
  const dated = use$(() => eventStore.model(prItemModel, rootId, repo), [rootId, repo]);
  const lastPushId = usePushOrder(dated)?.lastId;
  const pr = use$(() => eventStore.model(prItemModel, rootId, repo, lastPushId), [rootId, repo, lastPushId]);
  const thread = useItemThreadSearch(rootId);
  return { pr: pr?.id === rootId ? pr : undefined, ...thread }; // for a moment it is still the item shown before
}
