import type { NostrEvent } from "applesauce-core/helpers/event";
import { createContext, type ReactNode, useContext, useMemo } from "react";
import type { CommentThreadContextValue } from "@/conversation/comments/comment-thread-context";
import {
  type InlineDraftLocation,
  inlineDraftPrefix,
  parseInlineDraftKey,
  replyDraftScope,
} from "@/conversation/drafts/draft-scopes";
import { useDraftScopes } from "@/conversation/drafts/use-draft";
import {
  buildInlineCommentIndex,
  flattenCommentThread,
  type InlineCommentIndex,
} from "@/events/discussion/inline-comment-index";
import { useRepoRelays } from "@/repo/repo-context";

/** The discussion that a diff belongs to. */
export interface DiffComments {
  /** The pull request or patch series, and who has a say in it. */
  readonly thread: CommentThreadContextValue;
  /** The version of it that is commented on, or the item itself. */
  readonly parentEvent: NostrEvent;
  readonly index: InlineCommentIndex;
  /** The lines that the reader has begun to write about. */
  readonly draftLocations: readonly InlineDraftLocation[];
  /** The commit whose lines these are. */
  readonly commitId: string | undefined;
  /** Those that were shown here before it: what the reader began to write about them stays here. */
  readonly earlierCommitIds: readonly string[];
  readonly relayHint: string | undefined;
}

const DiffCommentsContext = createContext<DiffComments | undefined>(undefined);

/** Undefined where the lines of a diff can't be commented on. */
export function useDiffComments(): DiffComments | undefined {
  return useContext(DiffCommentsContext);
}

const NO_FILES: readonly string[] = [];
const NO_COMMITS: readonly string[] = [];

/** The files on whose lines the reader has begun to answer somebody. */
export function useFilesBeingAnswered(): readonly string[] {
  const index = useDiffComments()?.index;
  const begun = useDraftScopes(index && replyDraftScope(""));
  return useMemo(() => {
    if (!index || begun.length === 0) return NO_FILES;
    const scopes = new Set(begun);
    return Array.from(index.byFile).flatMap(([path, placed]) => {
      const comments = flattenCommentThread(
        placed.map(({ event }) => event),
        index,
      );
      return comments.some(({ id }) => scopes.has(replyDraftScope(id))) ? path : [];
    });
  }, [index, begun]);
}

interface DiffCommentsProviderProps {
  thread: CommentThreadContextValue;
  /** All that was said about the item. */
  comments: readonly NostrEvent[];
  parentEvent?: NostrEvent | undefined;
  commitId: string | undefined;
  /** Where later versions take the place of earlier ones. */
  earlierCommitIds?: readonly string[];
  children: ReactNode;
}

/** Lets people talk about the lines of the diffs inside it. */
export function DiffCommentsProvider(props: DiffCommentsProviderProps) {
  const { thread, comments, parentEvent = thread.rootEvent, commitId, children } = props;
  const { earlierCommitIds = NO_COMMITS } = props;
  const [relayHint] = useRepoRelays();
  const commentIds = comments.map(({ id }) => id).join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: an item's list is made anew with each answer to it
  const index = useMemo(() => buildInlineCommentIndex(comments), [commentIds]);
  const draftScopes = useDraftScopes(inlineDraftPrefix(thread.rootEvent.id, parentEvent.id));
  const discussion = useMemo(
    (): DiffComments => ({
      thread,
      parentEvent,
      index,
      draftLocations: draftScopes.flatMap((scope) => parseInlineDraftKey(scope) ?? []),
      commitId,
      earlierCommitIds,
      relayHint,
    }),
    [thread, parentEvent, index, draftScopes, commitId, earlierCommitIds, relayHint],
  );
  return <DiffCommentsContext value={discussion}>{children}</DiffCommentsContext>;
}
