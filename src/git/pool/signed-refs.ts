import type { RefName } from "@/lib/ref-name";
import { isAbbreviationOf, isFullCommitId } from "../objects/commit-ids";
import type { GitObjectType } from "../objects/git-objects";
import type { AnsweringServer } from "./answering-servers";
import type { KnownState, RepositoryStateSnapshot } from "./repository-state-tracker";

/** What the maintainers signed for a ref. */
export interface SignedRef {
  /** Abbreviated only while the servers don't have exactly one commit there that it may mean. */
  commitId: string;
  /** The annotated tag itself. */
  tagId?: string;
  /** Nobody has read the tag, and nothing else proves its commit: its own id stands in the place of that. */
  isUnread?: true;
}

/** Null: the repository has no state event. Undefined: nobody knows yet. */
export type SignedRefs = ReadonlyMap<RefName, SignedRef> | null | undefined;

/** What a tag stands for: nearly always a commit. */
export interface TaggedObject {
  id: string;
  type: Exclude<GitObjectType, "tag">;
}

/** Gives what is known of an object that a tag names, or of the tag itself; undefined while nobody has read it. */
export type TaggedObjectOf = (id: string) => TaggedObject | "unavailable" | undefined;

/**
 * Works out which commits a state event means. It may abbreviate them, or name an annotated tag in the place of its
 * commit. From here on ids are compared as they are.
 */
export function resolveSignedRefs(
  state: KnownState,
  servers: readonly AnsweringServer[],
  taggedObjectOf: TaggedObjectOf,
): SignedRefs {
  return (
    state && new Map(state.refs.map((ref) => [ref.name, resolveSignedRef(ref, servers, taggedObjectOf)]))
  );
}

function resolveSignedRef(
  { name, commitId: signedId, tagId: signedTagId }: RepositoryStateSnapshot["refs"][number],
  servers: readonly AnsweringServer[],
  taggedObjectOf: TaggedObjectOf,
): SignedRef {
  const text = signedId.toLowerCase();
  const id = isFullCommitId(text) ? text : completeId(text, name, servers);
  const tagId = signedTagId?.toLowerCase();
  if (tagId !== undefined && tagId !== id) return { commitId: id, tagId };
  // Only the object itself tells whether it is an annotated tag, and of which commit. Before it was read, the word of
  // any server is enough to wait for that.
  const isCalledTag = servers.some(({ refs }) => refs.get(name)?.tagId === id);
  const found = taggedObjectOf(id);
  if (typeof found === "object")
    return found.id === id ? { commitId: id } : { commitId: found.id, tagId: id };
  return isCalledTag ? { commitId: id, tagId: id, isUnread: true } : { commitId: id };
}

function completeId(text: string, name: RefName, servers: readonly AnsweringServer[]): string {
  const ids = new Set<string>();
  for (const { refs } of servers) {
    const { commitId, tagId } = refs.get(name) ?? {};
    for (const id of [commitId, tagId]) if (id !== undefined && isAbbreviationOf(text, id)) ids.add(id);
  }
  const [id] = ids;
  return id !== undefined && ids.size === 1 ? id : text;
}
