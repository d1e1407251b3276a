import { use$ } from "applesauce-react/hooks/use-$";
import { eventStore } from "@/nostr/event-store";
import { type ItemThreadSearch, useItemThreadSearch } from "@/repo/items/use-item-thread-search";
import { useRepoContext } from "@/repo/repo-context";
import { type IssueDetail, issueModel } from "./issue-model";

/** An issue of the repository that is open, as its page shows it, and the search for it while it is missing. */
export function useIssue(issueId: string): ItemThreadSearch & { readonly issue: IssueDetail | undefined } {
  const { repo } = useRepoContext();
  const issue = use$(() => eventStore.model(issueModel, issueId, repo), [issueId, repo]);
  const thread = useItemThreadSearch(issueId);
  return { issue: issue?.id === issueId ? issue : undefined, ...thread }; // for a moment it is still the item shown before
}
