import type { NostrEvent } from "applesauce-core/helpers/event";
import { createContext, type FunctionComponent, useContext, useMemo } from "react";
import type { CommentThreadContextValue } from "@/conversation/comments/comment-thread-context";
import type { ThreadResolution } from "@/conversation/comments/thread-resolution";
import { type InlineDraftLocation, replyDraftScope } from "@/conversation/drafts/draft-scopes";
import { useDraftScopes } from "@/conversation/drafts/use-draft";
import { flattenCommentThread, type InlineCommentIndex } from "@/events/discussion/inline-comment-index";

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
  /** What files are called by now, by their names in those. */
  readonly newNames: ReadonlyMap<string, string>;
  readonly relayHint: string | undefined;
  /** What was said about some lines. It comes along with the discussion: other diffs do without all that it needs. */
  readonly Thread: FunctionComponent<InlineCommentThreadProps>;
}

export interface InlineCommentThreadProps {
  discussion: DiffComments;
  /** Each comment on the lines followed by its answers; none for a thread that is being begun. */
  comments: readonly NostrEvent[];
  location: InlineDraftLocation;
  resolution?: ThreadResolution | undefined;
  /** Somebody has just asked to write here. */
  isWriting: boolean;
  onClose?: (() => void) | undefined;
  /** Brings back the place of a text that was discarded there. */
  onReopen?: (() => void) | undefined;
}

export const DiffCommentsContext = createContext<DiffComments | undefined>(undefined);

/** Undefined where the lines of a diff can't be commented on. */
export function useDiffComments(): DiffComments | undefined {
  return useContext(DiffCommentsContext);
}

const NO_FILES: readonly string[] = [];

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
