import { isAbbreviationOf, isFullCommitId } from "../objects/commit-ids";
import type { AnsweringServer } from "./answering-servers";
import type { KnownState, RepositoryStateSnapshot } from "./repository-state-tracker";

/** What the maintainers signed for a ref. */
export interface SignedRef {
  /** Abbreviated only while the servers don't have exactly one commit there that it may mean. */
  commitId: string;
  /** The annotated tag itself. The commit has the same id until the tag was read: before, nothing proves it. */
  tagId?: string;
}

/** By full ref name. Null: the repository has no state event. Undefined: nobody knows yet. */
export type SignedRefs = ReadonlyMap<string, SignedRef> | null | undefined;

/** Gives the commit that a tag was found to stand for; undefined for one that nobody has read. */
export type CommitOfTag = (tagId: string) => string | undefined;

export function isUnreadTag({ commitId, tagId }: SignedRef): boolean {
  return tagId === commitId;
}

/**
 * Works out which commits a state event means. It may abbreviate them, or name an annotated tag in the place of its
 * commit. From here on ids are compared as they are.
 */
export function resolveSignedRefs(
  state: KnownState,
  servers: readonly AnsweringServer[],
  commitOfTag: CommitOfTag,
): SignedRefs {
  return state && new Map(state.refs.map((ref) => [ref.name, resolveSignedRef(ref, servers, commitOfTag)]));
}

function resolveSignedRef(
  { name, commitId: signedId, tagId: signedTagId }: RepositoryStateSnapshot["refs"][number],
  servers: readonly AnsweringServer[],
  commitOfTag: CommitOfTag,
): SignedRef {
  const text = signedId.toLowerCase();
  const id = isFullCommitId(text) ? text : completeId(text, name, servers);
  if (signedTagId !== undefined) return { commitId: id, tagId: signedTagId.toLowerCase() };
  // Only the object itself tells whether it is an annotated tag, and of which commit. Before it was read, the word of
  // any server is enough to wait for that.
  const isCalledTag = servers.some(({ refs }) => refs.get(name)?.tagId === id);
  const commitId = commitOfTag(id) ?? (isCalledTag ? undefined : id);
  return commitId === id ? { commitId } : { commitId: commitId ?? id, tagId: id };
}

function completeId(text: string, name: string, servers: readonly AnsweringServer[]): string {
  const ids = new Set<string>();
  for (const { refs } of servers) {
    const { commitId, tagId } = refs.get(name) ?? {};
    for (const id of [commitId, tagId]) if (id !== undefined && isAbbreviationOf(text, id)) ids.add(id);
  }
  const [id] = ids;
  return id !== undefined && ids.size === 1 ? id : text;
}
