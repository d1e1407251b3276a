import type { NostrEvent } from "nostr-tools/pure";
import { groupBy } from "@/lib/group-by";

/** Hundreds of repositories and items read the same long list of deletions: it is sorted out once. */
const deletionsByAuthor = new WeakMap<readonly NostrEvent[], ReadonlyMap<string, readonly NostrEvent[]>>();

export function deletionsBy(authors: Iterable<string>, evidence: readonly NostrEvent[]): NostrEvent[] {
  const known = deletionsByAuthor.get(evidence) ?? groupBy(evidence, (deletion) => deletion.pubkey);
  deletionsByAuthor.set(evidence, known);
  return Array.from(authors).flatMap((author) => known.get(author) ?? []);
}
