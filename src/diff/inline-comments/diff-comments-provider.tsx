import type { NostrEvent } from "applesauce-core/helpers/event";
import { type ReactNode, useMemo } from "react";
import type { CommentThreadContextValue } from "@/conversation/comments/comment-thread-context";
import { inlineDraftPrefix, parseInlineDraftKey } from "@/conversation/drafts/draft-scopes";
import { useDraftScopes } from "@/conversation/drafts/use-draft";
import { buildInlineCommentIndex } from "@/events/discussion/inline-comment-index";
import { useRepoRelays } from "@/repo/repo-context";
import { type DiffComments, DiffCommentsContext } from "./diff-comments";
import { InlineCommentThread } from "./inline-comment-thread";

const NO_COMMITS: readonly string[] = [];
const NO_NAMES: ReadonlyMap<string, string> = new Map();

interface DiffCommentsProviderProps {
  thread: CommentThreadContextValue;
  /** All that was said about the item. */
  comments: readonly NostrEvent[];
  parentEvent?: NostrEvent | undefined;
  commitId: string | undefined;
  /** Where later versions take the place of earlier ones. */
  earlierCommitIds?: readonly string[];
  /** What files are called by now, by their names in those. */
  newNames?: ReadonlyMap<string, string>;
  children: ReactNode;
}

/** Lets people talk about the lines of the diffs inside it. */
export function DiffCommentsProvider(props: DiffCommentsProviderProps) {
  const { thread, comments, parentEvent = thread.rootEvent, commitId, children } = props;
  const { earlierCommitIds = NO_COMMITS, newNames = NO_NAMES } = props;
  const [relayHint] = useRepoRelays();
  const commentIds = comments.map(({ id }) => id).join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: an item's list is made anew with each answer to it
  const index = useMemo(() => buildInlineCommentIndex(comments, newNames), [commentIds, newNames]);
  const draftScopes = useDraftScopes(inlineDraftPrefix(thread.rootEvent.id, parentEvent.id));
  const discussion = useMemo(
    (): DiffComments => ({
      thread,
      parentEvent,
      index,
      draftLocations: draftScopes.flatMap((scope) => parseInlineDraftKey(scope) ?? []),
      commitId,
      earlierCommitIds,
      newNames,
      relayHint,
      Thread: InlineCommentThread,
    }),
    [thread, parentEvent, index, draftScopes, commitId, earlierCommitIds, newNames, relayHint],
  );
  return <DiffCommentsContext value={discussion}>{children}</DiffCommentsContext>;
}
