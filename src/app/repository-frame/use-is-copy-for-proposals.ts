import { standingAnnouncements } from "@/events/authority/maintainer-graph";
import type { RepositoryView } from "@/events/authority/repository-view";
import { codeOfVersion } from "@/events/items/pull-request-versions";
import { getRepoCloneUrls } from "@/events/repository/announcement";
import { knownItems } from "@/nostr/subscriptions/relay-progress";
import { useRepoItems } from "@/repo/items/repo-items-context";

/**
 * Whether somebody's own copy is there for what they propose to this repository: it isn't one that others look for. Undefined
 * until it was looked for what they propose.
 */
export function useIsCopyForProposals(repo: RepositoryView, pubkey: string | undefined): boolean | undefined {
  const { prs } = useRepoItems();
  const own = standingAnnouncements(repo).find((announcement) => announcement.pubkey === pubkey);
  const cloneUrls = own ? getRepoCloneUrls(own) : [];
  if (prs === "loading") return undefined;
  const proposed = knownItems(prs)?.filter((item) => item.pubkey === pubkey) ?? [];
  return proposed.some(({ event }) => codeOfVersion(event).cloneUrls.some((url) => cloneUrls.includes(url)));
}
