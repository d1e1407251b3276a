/*
 * Gathers what the merge commit message is built from: the item's own texts, its author's name and
 * a reference that carries the repository's relays.
 */
import { useDisplayName } from "@/identity/people/use-display-name";
import { encodeItemNevent } from "@/links/event-reference";
import { useRepoContext } from "@/repo/repo-context";
import type { MergeMessageInput } from "../merge/merge-commit";
import type { PrItem } from "../model/pull-request-model";

/** What the merge commit of an item will say. */
export function useMergeMessage(pr: PrItem): MergeMessageInput {
  const { repo } = useRepoContext();
  const author = useDisplayName(pr.pubkey);
  // An empty current subject falls back to the original one, and a placeholder name is passed on
  // as undefined.
  return {
    rootEventId: pr.id,
    title: pr.currentSubject || pr.originalSubject,
    nevent: encodeItemNevent(pr.id, pr.pubkey, repo.relays),
    authorPubkey: pr.pubkey,
    authorName: author.isPlaceholder ? undefined : author.name,
    coverNote: pr.coverNotes[0]?.content,
    description: pr.content,
  };
}
