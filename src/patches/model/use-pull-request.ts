import { use$ } from "applesauce-react/hooks/use-$";
import { eventStore } from "@/nostr/event-store";
import { type ItemThreadSearch, useItemThreadSearch } from "@/repo/items/use-item-thread-search";
import { useRepoContext } from "@/repo/repo-context";
import { type PrItem, prItemModel } from "./pull-request-model";

/** A patch or pull request of the open repository, as its page shows it, and the search for it while it is missing. */
export function usePullRequest(rootId: string): ItemThreadSearch & { readonly pr: PrItem | undefined } {
  const { repo } = useRepoContext();
  const pr = use$(() => eventStore.model(prItemModel, rootId, repo), [rootId, repo]);
  const thread = useItemThreadSearch(rootId);
  return { pr: pr?.id === rootId ? pr : undefined, ...thread }; // for a moment it is still the item shown before
}
